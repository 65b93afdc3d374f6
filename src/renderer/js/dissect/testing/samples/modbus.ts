/*
 * Modbus over TCP: one request and three responses, among them an exception. The responses swap
 * the ports, with 502 given last.
 */
import { fromHex, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The length counts from the unit ID on, so the 20 coils give 6: unit, function, byte count and 3
 * bytes of bits. An exception sets the top bit of the function, making 03 into 83.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Read holding registers",
      frame: tcp(502, fromHex("0001 0000 0006 11 03 006b 0003")),
      layers: ["mbtcp", "modbus"],
    },
    {
      name: "Response with two registers",
      frame: tcp(49152, fromHex("0001 0000 0007 11 03 04 0001 0002"), 502),
      layers: ["mbtcp", "modbus"],
    },
    {
      name: "Response with 20 coils",
      frame: tcp(49152, fromHex("0001 0000 0006 11 01 03 cd6b05"), 502),
      layers: ["mbtcp", "modbus"],
    },
    {
      name: "Exception",
      frame: tcp(49152, fromHex("0001 0000 0003 11 83 02"), 502),
      layers: ["mbtcp", "modbus"],
      except: { "/modbus/fc": "tshark leaves out the bit of an exception" },
    },
  ],
};
