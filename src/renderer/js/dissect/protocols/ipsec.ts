/*
 * Shows the two IPsec headers. For ESP, everything behind the sequence number is one run of
 * protected bytes, and dissection ends there. The Authentication Header leaves its payload
 * readable, so it works out its own size and passes the rest to the `next` that its caller
 * supplies.
 */
import { hexOf } from "../bytes.ts";
import { type Dissector, field, layer, push } from "../nodes.ts";
import { asData, type Family, type MoreEntries } from "../sets.ts";
import { fixed, readSpec, type SpecRow } from "./rows.ts";

// ESP: RFC 4303. The Authentication Header: RFC 4302.
//
//  ESP  SPI 4 | sequence 4 | protected …
//  AH   next 1 | words less two 1 | reserved 2 | SPI 4 | sequence 4 | check value …

const SPI = ["spi"];

export const esp: Dissector = fixed(
  "esp",
  "Encapsulating Security Payload",
  [
    ["spi", "ESP SPI", 4, "hex"],
    ["seq", "ESP Sequence", 4],
  ],
  { rest: "Encrypted payload, padding, ICV", sum: SPI },
);

const AH_LEN = 12;
const AH_HEADER: readonly SpecRow[] = [
  ["rsv", "Reserved", 2],
  ["spi", "AH SPI", 4, "hex"],
  ["seq", "AH Sequence", 4],
  ["icv", "AH ICV", -1, (f, at, size) => hexOf(f, at, at + size)],
];

/** The Authentication Header; `next` takes what it carries. */
export const ah: MoreEntries["ah"] = (ctx, at, end, next) => {
  if (end - at < AH_LEN) {
    asData(ctx, at, end);
    return;
  }
  const { f } = ctx;
  const count = f[at + 1] ?? 0;
  // The length counts words of 4 bytes, less two: 4 stands for 24 bytes, 12 of fixed fields and 12
  // of check value.
  const size = (count + 2) * 4;
  const stop = Math.min(at + size, end);
  const made = push(ctx, layer("ah", "Authentication Header", at, stop - at, SPI));
  made.children.push(
    field("nxt", "Next header", f[at] ?? 0, at, 1),
    field("len", "Length", `${count} (${size} bytes)`, at + 1, 1),
  );
  readSpec(f, made, at + 2, stop, AH_HEADER);
  // `next` is called only when bytes are left behind the header, so it never gets an empty range.
  if (stop < end) {
    next(f[at] ?? 0, stop, end);
  }
};

export const ipsecFamily: Family = {
  ipproto: { 50: esp },
  short: { esp: "ESP", ah: "AH" },
};
