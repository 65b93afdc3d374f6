/*
 * Shows a PIM message: version and type from one byte, a reserved byte, the checksum, and then the
 * options of a Hello or the plain bytes of another type. The type also decides how much the
 * checksum covers, and the IP version decides how it is computed, so both are settled before the
 * nodes are made.
 */
import { internetChecksum, l4Checksum } from "../../../../core/shared/frame/checksum.ts";
import { type Names, named, nameOf } from "../bytes.ts";
import { bits, checked, data, field, layer, push } from "../nodes.ts";
import { asData, type Family, type IpDissector, segmentOf } from "../sets.ts";
import { tlvs } from "./tlvs.ts";

// Protocol Independent Multicast: RFC 7761.
//
//  version 4 bits, type 4 | reserved 1 | checksum 2 | options or message …

const PIM_T: Names = [
  "Hello",
  "Register",
  "Register-stop",
  "Join/Prune",
  "Bootstrap",
  "Assert",
  undefined,
  undefined,
  "Candidate-RP-Advertisement",
];
const HEADER_LEN = 4;
const HELLO = 0;
const REGISTER = 1;
/** What the checksum of a Register covers: the datagram it carries has checksums of its own. */
const REGISTER_LEN = 8;

const OPTIONS = new Map([
  [1, "Hold Time"],
  [2, "LAN Prune Delay"],
  [19, "DR Priority"],
  [20, "Generation ID"],
  [24, "Address List"],
]);

const TYPE = { show: (type: number) => named(PIM_T, type) };

const pim: IpDissector = (ctx, at, end, pseudo, whole) => {
  // The four header bytes must be there, because the reads below do not check for them again.
  if (end - at < HEADER_LEN) {
    asData(ctx, at, end);
    return;
  }
  const { f } = ctx;
  // The type is the low half of the byte and the version the high half: 0x20 is version 2, type 0,
  // a Hello.
  const type = (f[at] ?? 0) & 15;
  const title = `Protocol Independent Multicast, ${nameOf(PIM_T, type) ?? type}`;
  const made = push(ctx, layer("pim", title, at, end - at));
  const register = type === REGISTER;
  // A Register is summed over its first 8 bytes only, any other message to its end.
  const size = register ? REGISTER_LEN : end - at;
  const ck = at + 2;
  // Over IPv6 the sum includes a pseudo-header with the addresses; over IPv4 it covers the message
  // alone.
  const sumOf = (frame: Uint8Array) =>
    pseudo.v6
      ? l4Checksum(frame, segmentOf(pseudo, ck, size))
      : internetChecksum(frame, at, at + size, ck);
  // A Register can be checked once its 8 bytes are present, even if the datagram it carries is cut
  // off. The others depend on `whole`.
  const covered = register ? at + size <= end : whole;
  made.children.push(
    bits(f, "ver", "Version", at, 1, 4, 4),
    bits(f, "type", "Type", at, 1, 0, 4, TYPE),
    field("rsv", "Reserved", f[at + 1] ?? 0, at + 1, 1),
    checked("checksum", "Checksum", f, ck, covered, sumOf),
  );
  if (type === HELLO) {
    tlvs(f, made, at + 4, end, { key: "opt", label: "Option", names: OPTIONS });
  } else if (at + 4 < end) {
    made.children.push(data(f, at + 4, end));
  }
};

export const pimFamily: Family = {
  ipproto: { 103: pim },
  short: { pim: "PIM" },
};
