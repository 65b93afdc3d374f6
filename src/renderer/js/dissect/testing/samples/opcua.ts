/*
 * Three OPC UA messages over TCP, from the hello to the opening of a channel. `message` frames the
 * parts it is given and `string` writes texts with their length, so both lengths follow from the
 * content.
 */
import { fromHex, join, le, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Right for ASCII only, as it counts characters and not bytes.
 */
const string = (text: string) => join(le(4, text.length), text);
const POLICY = string("http://opcfoundation.org/UA/SecurityPolicy#None");

/**
 * Type holds four letters, the last one F for a final chunk.
 */
const message = (type: string, ...parts: readonly Uint8Array[]) => {
  const body = join(...parts);
  // The size includes the 8 bytes of type and size: the acknowledgement's 20 bytes give 28.
  return join(type, le(4, 8 + body.length), body);
};

const COUNTED = "tshark leaves out how long a text is";

/**
 * A length of ffffffff is -1 and stands for a null string, which has no bytes behind it.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "OPC UA hello",
      frame: tcp(
        4840,
        message(
          "HELF",
          fromHex("00000000 00000100 00000100 00000001 88130000"),
          string("opc.tcp://plc.lab:4840"),
        ),
      ),
      layers: ["opcua"],
      except: { "/opcua/urllen": COUNTED },
    },
    {
      name: "OPC UA acknowledgement",
      frame: tcp(
        49152,
        message("ACKF", fromHex("00000000 00000100 00000100 00000001 88130000")),
        4840,
      ),
      layers: ["opcua"],
    },
    {
      name: "OPC UA secure channel",
      frame: tcp(
        4840,
        message(
          "OPNF",
          fromHex("00000000"),
          POLICY,
          fromHex(`ffffffff ffffffff 01000000 01000000
                   0100be01 0000 0000000000000000 01000000 00000000 ffffffff 10270000 000000
                   00000000 00000000 01000000 ffffffff 80ee3600`),
        ),
      ),
      layers: ["opcua"],
      except: { "/opcua/policylen": COUNTED },
    },
  ],
};
