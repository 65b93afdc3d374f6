import { type DissectionContext, field, layer, push } from "../nodes.ts";
import { oddSumField } from "./oddsum.ts";
import { readSpec, type SpecRow, tlvs } from "./readers.ts";

//  | version 1 | TTL 1 | checksum 2 | TLVs … |

const VERSION: readonly SpecRow[] = [["ver", "Version", 1]];

const CDP_T = new Map([
  [1, "Device ID"],
  [2, "Addresses"],
  [3, "Port ID"],
  [4, "Capabilities"],
  [5, "Software Version"],
  [6, "Platform"],
  [10, "Native VLAN"],
  [11, "Duplex"],
]);

/** The senders add an odd last byte as a signed number, and one less when it is negative. */
const lastWord = (byte: number) => (byte < 0x80 ? byte : 0xff00 + byte - 1);

export function cdp(ctx: DissectionContext, at: number, end: number, whole: boolean): void {
  const { f } = ctx;
  const made = push(ctx, layer("cdp", "Cisco Discovery Protocol", at, end - at));
  readSpec(f, made, at, end, VERSION);
  if (at + 4 <= end) {
    made.children.push(
      field("ttl", "TTL", `${f[at + 1]} s`, at + 1, 1),
      oddSumField(f, at, end, whole, lastWord),
    );
    tlvs(f, made, at + 4, end, { inclusive: true, names: CDP_T });
  }
}
