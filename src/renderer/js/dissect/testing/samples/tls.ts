/*
 * Builds TLS records from nested parts, each length being computed from what it encloses. The
 * samples cover a readable Client Hello, several records in one segment and an encrypted handshake
 * record.
 */
import { type Bytes, be, fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Puts the length of the joined parts before them, in the given number of bytes, which the length
 * itself leaves out. Nested calls for the 15-byte server name give 15, then 1 + 2 + 15 = 18, then
 * 20.
 */
const counted = (size: number, ...parts: readonly (Bytes | string)[]) => {
  const value = join(...parts);
  return join(be(size, value.length), value);
};
const record = (type: number, fragment: Bytes) => join([type, 3, 3], counted(2, fragment));
const RANDOM = Array.from({ length: 32 }, (_, i) => i + 1);

const ONE = "tshark has one layer for all records";

/**
 * The last sample's handshake record follows a change of cipher, so its 40 bytes stand for
 * encrypted content and have no message type to read.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Client Hello with a server name",
      frame: tcp(
        443,
        record(
          22,
          join(
            [1],
            counted(
              3,
              [3, 3],
              RANDOM,
              counted(1, [7, 8]),
              counted(2, fromHex("1301 1302 c02f")),
              counted(1, [0]),
              counted(
                2,
                [0, 0],
                counted(2, counted(2, [0], counted(2, "www.example.com"))),
                fromHex("002b 0003 02 0304"),
              ),
            ),
          ),
        ),
      ),
      layers: ["tls"],
    },
    {
      name: "Server Hello and what follows it",
      frame: tcp(
        49152,
        join(
          record(22, join([2], counted(3, [3, 3], RANDOM, [0], fromHex("1301 00 0004 0017 0000")))),
          record(20, [1]),
          record(23, [1, 2, 3]),
        ),
        443,
      ),
      layers: ["tls", "tls#2", "tls#3"],
      except: { "/tls": ONE, "/tls#2": ONE, "/tls#3": ONE },
    },
    {
      name: "Encrypted end of a TLS 1.2 handshake",
      frame: tcp(443, join(record(20, [1]), record(22, join(new Uint8Array(8), RANDOM)))),
      layers: ["tls", "tls#2"],
      except: { "/tls": ONE, "/tls#2": ONE },
    },
  ],
};
