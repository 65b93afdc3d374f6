/*
 * Flow exports in three formats: NetFlow 9 and IPFIX, which describe their records by a template,
 * and NetFlow 5 with its fixed record.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * The data set's ID 0100 must match a template, which therefore comes first in the same packet. In
 * IPFIX, the top bit of field type 8001 says that a four-byte enterprise number follows. Our ipfix
 * layer is compared with tshark's cflow.
 */
export const samples: FamilySamples = {
  protos: { ipfix: "cflow" },
  decodeAs: ["udp.port==9995,cflow"],
  samples: [
    {
      name: "NetFlow 9 template and data",
      frame: udp(
        2055,
        fromHex(`0009 0002 00010000 65920080 00000005 00000001
          0000 0010 0100 0002 0008 0004 000c 0004
          0100 000c 0a000001 0a000002`),
      ),
      layers: ["cflow"],
    },
    {
      name: "NetFlow 5",
      frame: udp(
        9995,
        fromHex(`0005 0001 00010000 65920080 00000000 00000005 00 00 0000
          0a000001 0a000002 00000000 0001 0002 00000003 00000200 00000100 00000200
          c000 0050 00 18 06 00 0000 0000 18 18 0000`),
      ),
      layers: ["cflow"],
    },
    {
      name: "IPFIX template with an enterprise's field",
      frame: udp(
        4739,
        fromHex(`000a 0030 65920080 00000005 00000001
          0002 0014 0100 0002 0008 0004 8001 0004 00007279
          0100 000c 0a000001 00000007`),
      ),
      layers: ["ipfix"],
    },
  ],
};
