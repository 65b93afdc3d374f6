/*
 * A Modbus RTU request and its answer over TCP, where tshark must be told the protocol and asked
 * to check the CRC.
 */
import { crcModbus } from "../../../../../core/shared/frame/crc16.ts";
import { fromHex, join, le, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Computes the CRC over the whole message and appends it least significant byte first, so a sample
 * can be changed without working it out by hand.
 */
const withCrc = (hex: string) => {
  const message = fromHex(hex);
  return join(message, le(2, crcModbus(message, 0, message.length)));
};

const except = {
  "/mbrtu/crc": "tshark shows it most significant byte first",
  modbus: "the function, which is in our layer",
};

/**
 * Without `decodeAs`, port 1502 wouldn't lead tshark to mbrtu.
 */
export const samples: FamilySamples = {
  decodeAs: ["tcp.port==1502,mbrtu"],
  prefs: ["mbrtu.crc_verification:TRUE"],
  samples: [
    {
      name: "Modbus RTU read",
      frame: tcp(1502, withCrc("01 03 0000 000a")),
      layers: ["mbrtu"],
      except,
    },
    {
      name: "Modbus RTU read, answered",
      frame: tcp(49152, withCrc("01 03 04 0001 0002"), 1502),
      layers: ["mbrtu"],
      except,
    },
  ],
};
