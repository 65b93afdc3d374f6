/*
 * MQTT-SN messages over UDP, with both the short and the long form of the length.
 */
import { fromHex, join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const LENGTH = "tshark lists it at twice its offset";

/**
 * The length includes itself. A first byte of 01 means that two bytes of length follow: 0109 is
 * 265, or 9 bytes of header and 256 of text, too many for the one-byte form.
 */
export const samples: FamilySamples = {
  decodeAs: ["udp.port==1883,mqttsn"],
  samples: [
    {
      name: "MQTT-SN publish",
      frame: udp(1883, join(fromHex("0c 0c 00 0001 0002"), "hello")),
      layers: ["mqttsn"],
      except: { "/mqttsn/len": LENGTH },
    },
    {
      name: "MQTT-SN connect",
      frame: udp(1883, join(fromHex("0c 04 04 01 003c"), "sensor")),
      layers: ["mqttsn"],
      except: { "/mqttsn/len": LENGTH, "/mqttsn/flags": "tshark lists the bits" },
    },
    {
      name: "MQTT-SN publish with a long length",
      frame: udp(1883, join(fromHex("01 0109 0c 00 0001 0003"), "m".repeat(256))),
      layers: ["mqttsn"],
      except: { "/mqttsn/len": LENGTH },
    },
  ],
};
