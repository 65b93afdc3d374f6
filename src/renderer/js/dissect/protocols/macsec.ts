import { be16, hexOf, mac } from "../bytes.ts";
import { type Dissector, data, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// MAC security: IEEE 802.1AE.
//
//  flags 6 bits, association 2 | reserved 2 bits, short length 6 | packet number 4 |
//  with the SC flag: SCI 8 | secured data … | check value 16

const TAG: readonly SpecRow[] = [
  [
    "tci",
    "TCI",
    1,
    "hex",
    {
      bits: [
        ["ver", "Version", 7, 1],
        ["es", "End Station", 6, 1],
        ["sc", "Secure Channel", 5, 1],
        ["scb", "Single Copy Broadcast", 4, 1],
        ["e", "Encryption", 3, 1],
        ["c", "Changed Text", 2, 1],
        ["an", "Association Number", 0, 2],
      ],
    },
  ],
  ["sl", "Short Length", 1, "u", { width: 6 }],
  ["pn", "Packet Number", 4],
];
const CHANNEL: readonly SpecRow[] = [
  ["sci", "SCI", 8, (f, at) => `${mac(f, at)} port ${be16(f, at + 6)}`],
];
const CHECK_VALUE: readonly SpecRow[] = [
  ["icv", "ICV", 16, (f, at, size) => hexOf(f, at, at + size)],
];
const HAS_SCI = 0x20;
const ENCRYPTED = 0x08;
const ICV_LEN = 16;

const macsec: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const tci = f[at] ?? 0;
  const short = (f[at + 1] ?? 0) & 63;
  const size = tci & HAS_SCI ? 14 : 6;
  const from = at + size;
  if (from > end) {
    asData(ctx, at, end);
    return;
  }
  const made = push(ctx, layer("macsec", "MACsec (802.1AE SecTAG)", at, size));
  readSpec(f, made, at, from, tci & HAS_SCI ? [...TAG, ...CHANNEL] : TAG);
  // Only a frame that is too short without padding says how much of it is secured.
  const secured = from + short + ICV_LEN;
  const stop = short > 0 && secured <= end ? secured : end;
  const icv = stop - ICV_LEN;
  if (icv > from) {
    const name = tci & ENCRYPTED ? "Encrypted data" : "Data (integrity only)";
    push(ctx, data(f, from, icv, name));
  }
  if (icv >= from) {
    readSpec(f, push(ctx, layer("macsec_icv", "MACsec ICV", icv, ICV_LEN)), icv, stop, CHECK_VALUE);
  }
  if (stop < end) {
    push(ctx, data(f, stop, end, "Padding"));
  }
};

const ETYPE = 0x88e5;

export const macsecFamily: Family = {
  etype: { [ETYPE]: macsec },
  short: { macsec: "MACsec", macsec_icv: "ICV" },
};
