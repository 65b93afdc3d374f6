/*
 * Shows a PTP message's header, telling version 1 from later ones by the first two bytes. ptp does
 * the length check for both paths, so version1 relies on being called after it. The two layouts
 * differ in where the message kind stands but share the sequence number at offset 30, hence
 * sequenceField.
 */
import { be16, type Names, nameOf } from "./bytes.ts";
import { bits, type Dissector, data, field, layer, push } from "./nodes.ts";

// Precision Time Protocol: IEEE 1588, with the profile of IEEE 802.1AS. Version 1, of 2002, is still
// what much audio equipment speaks.

const PTP_LEN = 34;

const PTP_MSG: Names = new Map([
  [0, "Sync"],
  [1, "Delay_Req"],
  [2, "Pdelay_Req"],
  [3, "Pdelay_Resp"],
  [8, "Follow_Up"],
  [9, "Delay_Resp"],
  [0xa, "Pdelay_Resp_Follow_Up"],
  [0xb, "Announce"],
  [0xc, "Signaling"],
  [0xd, "Management"],
]);

/** The messages of version 1, by its control field. */
const PTP1_MSG: Names = ["Sync", "Delay_Req", "Follow_Up", "Delay_Resp", "Management"];
const CONTROL_AT = 32;

const specificText = (value: number) => (value === 1 ? "1 (802.1AS)" : value);
const messageText = (type: number) => `${nameOf(PTP_MSG, type) ?? "unknown"} (${type})`;

const sequenceField = (f: Uint8Array, at: number) =>
  field("seq", "Sequence ID", be16(f, at + 30), at + 30, 2);

const version1: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // In range, as ptp has made sure of 34 bytes.
  const control = f[at + CONTROL_AT] as number;
  const name = nameOf(PTP1_MSG, control) ?? `control ${control}`;
  const title = `Precision Time Protocol version 1 (${name})`;
  const { children } = push(ctx, layer("ptp", title, at, end - at, ["seq"]));
  children.push(field("ver", "Version", 1, at, 2), sequenceField(f, at));
};

export const ptp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  if (end - at < PTP_LEN) {
    push(ctx, data(f, at, end, "Truncated PTP"));
    return;
  }
  // Version 1 starts with a two-byte version number. Later versions hold the message type in the
  // first byte and the version in the second, so a version 2 Sync reads 0x0002.
  if (be16(f, at) === 1) {
    version1(ctx, at, end);
    return;
  }
  const first = f[at] as number;
  const type = first & 15;
  // A first byte of 0x1b splits into 1 and 0xb: gPTP, Announce.
  const profile = first >> 4 === 1 ? "gPTP (802.1AS)" : "Precision Time Protocol";
  const title = `${profile} (${nameOf(PTP_MSG, type) ?? `type ${type}`})`;
  push(ctx, layer("ptp", title, at, end - at, ["seq"])).children.push(
    bits(f, "ts", "Transport specific", at, 1, 4, 4, { show: specificText }),
    bits(f, "type", "Message type", at, 1, 0, 4, { show: messageText }),
    field("ver", "Version", (f[at + 1] as number) & 15, at + 1, 1),
    field("len", "Message length", be16(f, at + 2), at + 2, 2),
    field("domain", "Domain", f[at + 4], at + 4, 1),
    sequenceField(f, at),
  );
};
