import { be16, be32, hexOf, mac } from "../bytes.ts";
import { type Dissector, data, field, layer, push } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { readSpec, type SpecRow } from "./readers.ts";

//  | TCI : 6, AN : 2 | short length 1 | packet number 4 | SCI 8, with the SC bit |
//  | secured data … | ICV 16 |

const TCI: readonly SpecRow[] = [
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
  readSpec(f, made, at, end, TCI);
  const length = field("sl", "Short Length", short, at + 1, 1);
  length.ed = { t: "num", shift: 0, width: 6 };
  made.children.push(length, field("pn", "Packet Number", be32(f, at + 2), at + 2, 4));
  if (tci & HAS_SCI) {
    const channel = `${mac(f, at + 6)} port ${be16(f, at + 12)}`;
    made.children.push(field("sci", "SCI", channel, at + 6, 8));
  }
  // Only a frame that is too short without padding says how much of it is secured.
  const secured = from + short + ICV_LEN;
  const stop = short > 0 && secured <= end ? secured : end;
  const icv = stop - ICV_LEN;
  if (icv > from) {
    const name = tci & ENCRYPTED ? "Encrypted data" : "Data (integrity only)";
    push(ctx, data(f, from, icv, name));
  }
  if (icv >= from) {
    push(ctx, layer("macsec_icv", "MACsec ICV", icv, ICV_LEN)).children.push(
      field("icv", "ICV", hexOf(f, icv, stop), icv, ICV_LEN),
    );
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
