/*
 * A DNS query, and a response whose names are shortened by pointers.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const NAME = join([3], "www", [7], "example", [3], "com", [0]);

/**
 * Pointers count from the message's start: c00c is byte 12, the question's name right after the
 * header; c010 is byte 16, its example.com; c02d is byte 45, the alias web.example.com.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Query",
      frame: udp(53, join(fromHex("1234 0100 0001 0000 0000 0000"), NAME, fromHex("0001 0001"))),
      layers: ["dns"],
    },
    {
      name: "Response with an alias and an address",
      frame: udp(
        49152,
        join(
          fromHex("1234 8180 0001 0002 0000 0000"),
          NAME,
          fromHex("0001 0001  c00c 0005 0001 0000003c 0006"),
          [3],
          "web",
          fromHex("c010  c02d 0001 0001 0000003c 0004 c0000201"),
        ),
        53,
      ),
      layers: ["dns"],
    },
  ],
};
