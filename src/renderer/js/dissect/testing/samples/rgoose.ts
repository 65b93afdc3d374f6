/*
 * Builds an R-GOOSE frame from the inside out, so that the outer lengths are computed from the
 * parts they enclose.
 */
import { ber } from "../ber.ts";
import { be, fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const GOOSE = ber(
  0x61,
  ber(0x80, "go1"),
  ber(0x81, be(2, 2000)),
  ber(0x82, "ds1"),
  ber(0x83, "goId"),
  ber(0x84, new Uint8Array(8)),
  ber(0x85, [1]),
  ber(0x86, [1]),
  ber(0x87, [0]),
  ber(0x88, [1]),
  ber(0x89, [0]),
  ber(0x8a, [1]),
  ber(0xab, ber(0x83, [1])),
);

/**
 * The length counts its own two bytes as well: GOOSE has 55, so it reads 57.
 */
const PAYLOAD = join(fromHex("81 00 0003"), be(2, GOOSE.length + 2), GOOSE);
const SECURITY = fromHex("65920080 0010 00000001 04 01020304");

/**
 * The first length covers the 6 bytes of the two numbers after it, SECURITY, the 4-byte payload
 * length and PAYLOAD: 6 + 15 + 4 + 61 = 86.
 */
export const samples: FamilySamples = {
  protos: { rgoose: "r-goose" },
  samples: [
    {
      name: "R-GOOSE",
      frame: udp(
        102,
        join(
          fromHex("01 40 a1 18 80 16"),
          be(4, 6 + SECURITY.length + 4 + PAYLOAD.length),
          be(4, 1),
          be(2, 1),
          SECURITY,
          be(4, PAYLOAD.length),
          PAYLOAD,
        ),
      ),
      layers: ["rgoose"],
      except: { cltp: "we skip its two bytes" },
    },
  ],
};
