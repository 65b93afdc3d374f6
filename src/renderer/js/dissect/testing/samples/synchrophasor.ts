/*
 * Supplies a synchrophasor command over TCP and a data frame over UDP, both closed by a computed
 * checksum.
 */
import { crcCcitt } from "../../../../../core/shared/frame/crc16.ts";
import { be, fromHex, join, tcp, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The size written in the hex must already count the two bytes added here: the command has 16, so
 * it says 0012, or 18.
 */
function withCrc(hex: string): Uint8Array {
  const frame = fromHex(hex);
  return join(frame, be(2, crcCcitt(frame, 0, frame.length)));
}

const PARTS = "tshark lists its two parts";

export const samples: FamilySamples = {
  samples: [
    {
      name: "Synchrophasor command",
      frame: tcp(4712, withCrc("aa41 0012 0001 65920080 00000000 0002")),
      layers: ["synphasor"],
      except: { "/synphasor/fracsec": PARTS },
    },
    {
      name: "Synchrophasor data",
      frame: udp(4713, withCrc("aa01 001e 0001 65920080 00001234 0000 0102030405060708 0000 0000")),
      layers: ["synphasor"],
      except: { "/synphasor/fracsec": PARTS },
    },
  ],
};
