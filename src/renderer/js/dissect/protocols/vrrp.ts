import { l4Checksum } from "../../../../core/shared/frame/checksum.ts";
import { hexOf, ip4 } from "../bytes.ts";
import { bits, checked, field, layer, push } from "../nodes.ts";
import { asData, type Family, type IpDissector } from "../sets.ts";
import { inetSum } from "./fields.ts";

//  | version : 4, type : 4 | router 1 | priority 1 | addresses 1 |
//      version 2:  | authentication 1 | interval in s 1 |
//      version 3:  | reserved : 4, interval in 1/100 s : 12 |
//  | checksum 2 | address 4 or 16 … |

const HEADER_LEN = 8;
const MOST_ADDRESSES = 16;

const TYPE = { show: (type: number) => (type === 1 ? "Advertisement (1)" : type) };

const vrrp: IpDissector = (ctx, at, end, pseudo, whole) => {
  if (end - at < HEADER_LEN) {
    asData(ctx, at, end);
    return;
  }
  const { f } = ctx;
  const version = (f[at] ?? 0) >> 4;
  const count = f[at + 3] ?? 0;
  const title = `Virtual Router Redundancy Protocol v${version}`;
  const { children } = push(ctx, layer("vrrp", title, at, end - at));
  children.push(
    bits(f, "ver", "Version", at, 1, 4, 4),
    bits(f, "type", "Packet type", at, 1, 0, 4, TYPE),
    field("vrid", "Virtual Rtr ID", f[at + 1] ?? 0, at + 1, 1),
    field("prio", "Priority", f[at + 2] ?? 0, at + 2, 1),
    field("count", "Addr Count", count, at + 3, 1),
  );
  const ck = at + 6;
  if (version === 2) {
    children.push(
      field("auth", "Auth Type", f[at + 4] ?? 0, at + 4, 1),
      field("adver", "Adver Int", `${f[at + 5] ?? 0} s`, at + 5, 1),
      inetSum(f, ck, at, end, whole),
    );
  } else {
    const sumOf = (frame: Uint8Array) => l4Checksum(frame, { ...pseudo, ck });
    children.push(
      bits(f, "adver", "Adver Int (centiseconds)", at + 4, 2, 0, 12),
      checked("checksum", "Checksum", f, ck, whole, sumOf),
    );
  }
  const size = version === 3 && pseudo.v6 ? 16 : 4;
  let o = at + HEADER_LEN;
  for (let i = 0; i < Math.min(count, MOST_ADDRESSES) && o + size <= end; i++, o += size) {
    const text = size === 4 ? ip4(f, o) : hexOf(f, o, o + size);
    children.push(field(`ip${i}`, "IP Address", text, o, size));
  }
};

export const vrrpFamily: Family = {
  ipproto: { 112: vrrp },
  short: { vrrp: "VRRP" },
};
