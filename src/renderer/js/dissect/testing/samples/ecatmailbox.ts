/*
 * Two EtherCAT frames whose datagram carries a CoE mailbox message, an emergency and an SDO
 * request.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const EXCEPT = {
  "/ecat_dg/mbx": "tshark has a layer of its own for it",
  ecat_mailbox: "the field mbx",
  "/ecat_dg/mbx/type": "tshark lists its two parts",
  "/ecat_dg/mbx/coe": "tshark lists its two parts",
};

/**
 * The names shift: our ecat is tshark's ecatf, and our ecat_dg its ecat. The frame's length 0x1c =
 * 28 holds 10 bytes of datagram header, 16 of mailbox and 2 of working counter.
 */
export const samples: FamilySamples = {
  protos: { ecat: "ecatf", ecat_dg: "ecat" },
  samples: [
    {
      name: "EtherCAT mailbox with an emergency",
      frame: ether(
        0x88a4,
        fromHex(`1c 10 04 01 e903 0010 1000 0000
          0a00 0000 00 13 0010 0081 11 0000000000 0100`),
      ),
      layers: ["ecat", "ecat_dg"],
      except: EXCEPT,
    },
    {
      name: "EtherCAT mailbox with an SDO request",
      frame: ether(
        0x88a4,
        fromHex(`1c 10 05 01 e903 0010 1000 0000
          0a00 0000 00 13 0020 40 4060 00 00000000 0100`),
      ),
      layers: ["ecat", "ecat_dg"],
      except: EXCEPT,
    },
  ],
};
