/*
 * Builds DNP3 link frames with their checksums and lists four samples over TCP and UDP. dnp3Frame
 * cuts the user data into blocks, and summed closes each with its CRC. protos maps the transport
 * and application layers to tshark's dnp3, and except explains the spans that differ.
 */
import { crcDnp } from "../../../../../core/shared/frame/crc16.ts";
import { type Bytes, fromHex, join, le, tcp, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The CRC covers the block alone and goes low byte first.
 */
const summed = (bytes: Bytes) => {
  const block = join(bytes);
  return join(block, le(2, crcDnp(block, 0, block.length)));
};

/** A link frame of user data, with the CRC of every block. */
export function dnp3Frame(control: number, user: Bytes): Uint8Array {
  // The length counts control, two 2-byte addresses and the user data, but no CRC. It is one byte,
  // so user may hold at most 250 bytes.
  const blocks = [summed([0x05, 0x64, 5 + user.length, control, 1, 0, 2, 0])];
  // 25 bytes give blocks of 16 and 9. Empty data leaves the header block alone, as in link status.
  for (let at = 0; at < user.length; at += 16) {
    blocks.push(summed(user.slice(at, at + 16)));
  }
  return join(...blocks);
}

const LAYER = "tshark lists the whole frame as one layer";
const APART = "tshark counts these bytes from the start of the message it puts together";

export const samples: FamilySamples = {
  protos: { dnp3_tr: "dnp3", dnp3_app: "dnp3" },
  samples: [
    {
      name: "DNP3 read of class data",
      frame: tcp(20000, dnp3Frame(0xc4, fromHex("c1 c2 01 3c0206 3c0306 3c0406"))),
      layers: ["dnp3", "dnp3_tr", "dnp3_app"],
      except: {
        "/dnp3_tr": LAYER,
        "/dnp3_app": LAYER,
        "/dnp3_app/actl": APART,
        "/dnp3_app/fc": APART,
        "/dnp3_app/obj0": APART,
        "/dnp3_app/obj1": APART,
        "/dnp3_app/obj2": APART,
      },
    },
    {
      name: "DNP3 response of two blocks",
      frame: tcp(
        49152,
        dnp3Frame(
          0x44,
          fromHex("c1 c2 81 8003 1e02 00 0002 01 1000 01 2000 01 3000 0a02 00 0000 81"),
        ),
        20000,
      ),
      layers: ["dnp3", "dnp3_tr", "dnp3_app"],
      except: {
        "/dnp3_tr": LAYER,
        "/dnp3_app": LAYER,
        "/dnp3_app/actl": APART,
        "/dnp3_app/fc": APART,
        "/dnp3_app/iin": APART,
        "/dnp3_app/obj0": APART,
      },
    },
    {
      name: "DNP3 link status",
      frame: tcp(20000, dnp3Frame(0x0b, [])),
      layers: ["dnp3"],
    },
    {
      name: "DNP3 link status over UDP",
      frame: udp(20000, dnp3Frame(0x0b, [])),
      layers: ["dnp3"],
    },
  ],
};
