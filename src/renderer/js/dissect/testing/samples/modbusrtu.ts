import { crcModbus } from "../../../../../core/shared/frame/crc16.ts";
import { fromHex, join, le, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const REQUEST = fromHex("01 03 0000 000a");

export const samples: FamilySamples = {
  decodeAs: ["tcp.port==1502,mbrtu"],
  prefs: ["mbrtu.crc_verification:TRUE"],
  samples: [
    {
      name: "Modbus RTU read",
      frame: tcp(1502, join(REQUEST, le(2, crcModbus(REQUEST, 0, REQUEST.length)))),
      layers: ["mbrtu"],
      except: {
        "/mbrtu/crc": "tshark shows it most significant byte first",
        modbus: "the function, which is in our layer",
      },
    },
  ],
};
