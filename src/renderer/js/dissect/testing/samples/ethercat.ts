/*
 * One EtherCAT frame of three datagrams, each a layer of its own here.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const ONE = "tshark has one layer for all datagrams";
const LOGICAL = "tshark joins the halves of a logical address";

/**
 * In a datagram's length word 0280 = 0x8002, the low bits give 2 bytes of data and the top bit
 * says that another datagram follows; 0400 ends the chain. 14 + 14 + 16 bytes give the frame's
 * 0x2c.
 */
export const samples: FamilySamples = {
  protos: { ecat: "ecatf", ecat_dg: "ecat" },
  samples: [
    {
      name: "Three datagrams",
      frame: ether(
        0x88a4,
        fromHex(`2c 10
          07 01 0000 3001 0280 0000 0000 0000
          04 02 e903 0010 0280 0000 0102 0100
          0c 03 0000 0100 0400 0000 01020304 0300`),
      ),
      layers: ["ecat", "ecat_dg", "ecat_dg#2", "ecat_dg#3"],
      except: {
        "/ecat_dg": ONE,
        "/ecat_dg#2": ONE,
        "/ecat_dg#3": ONE,
        "/ecat_dg#3/adp": LOGICAL,
        "/ecat_dg#3/ado": LOGICAL,
      },
    },
  ],
};
