/*
 * AVTP frames of several subtypes, from audio and video to control messages that carry CAN and
 * LIN. The lengths inside are written by hand, so a change to a payload needs its count changed
 * with it. The shared texts below are reasons for expected differences; the comparison goes by the
 * keys alone.
 */
import { ether, fromHex } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const avtp = (text: string) => ether(0x22f0, fromHex(text));

/**
 * The comparison reads digits without 0x as decimal, so 0102030405060708 on one side and the same
 * digits after 0x on the other are different numbers.
 */
const HEX = "shown without 0x";
const FORMAT = "tshark lists the subtype's own header as a layer";
const HEADER = "the messages are layers of their own";
const BUS = "tshark lists the bus message in an ACF message as a layer";

/**
 * An ACF message starts with a type in seven bits and a length in nine, counted in units of four
 * bytes. In the CAN sample, 0205 is type 1 with 5 units and 0404 type 2 with 4, so 20 + 16 bytes
 * make the 0x0024 of the header. The LIN sample's 16 + 8 bytes make its 0x018. Data that does not
 * fill a unit is padded, as 112233 is with one zero byte.
 */
export const samples: FamilySamples = {
  protos: { avtp: "ieee1722", acf_can: "acf", acf_can_brief: "acf", acf_lin: "acf" },
  samples: [
    {
      name: "AVTP audio",
      frame: avtp(
        `02 81 05 00 0102030405060708 00112233 02 50 02 20 0010 00 00
         00000001 00000002 00000003 00000004`,
      ),
      layers: ["avtp"],
      except: {
        "/avtp/stream": HEX,
        aaf: FORMAT,
      },
    },
    {
      name: "AVTP H.264 video",
      frame: avtp(
        `03 81 06 00 0102030405060708 00112233 02 01 0000 0010 30 00
         00000010 65 88 84 00 10 20 30 40 50 60 70 80`,
      ),
      layers: ["avtp"],
      except: {
        "/avtp/stream": HEX,
        "/avtp/nal": "tshark lists the unit as a layer",
        cvf: FORMAT,
        h264: "the video itself",
      },
    },
    {
      name: "AVTP clock reference",
      frame: avtp(
        `04 80 07 01 0102030405060708 0000bb80 0010 0060
         0000000000000001 0000000000000002`,
      ),
      layers: ["avtp"],
      except: {
        "/avtp/stream": HEX,
        crf: FORMAT,
      },
    },
    {
      name: "AVTP control stream with CAN messages",
      frame: avtp(
        `05 81 08 00 0102030405060708 00112233 00000000 0024 0000
         0205 60 01 1112131415161718 00000123 11223300
         0404 0a 02 00012345 1122334455667788`,
      ),
      layers: ["avtp", "acf_can", "acf_can_brief"],
      except: {
        "/avtp": HEADER,
        "/avtp/stream": HEX,
        "/acf_can/ts": HEX,
        tscf: FORMAT,
        "acf-can": BUS,
        can: BUS,
        canfd: BUS,
      },
    },
    {
      name: "AVTP control messages without time",
      frame: avtp(
        `82 80 18 09 0102030405060708
         0604 a3 21 1112131415161718 11220000 1002 00 00 01020304`,
      ),
      layers: ["avtp", "acf_lin", "acf"],
      except: {
        "/avtp": HEADER,
        "/avtp/stream": HEX,
        "/acf_lin/ts": HEX,
        ntscf: FORMAT,
        "acf-lin": BUS,
      },
    },
    {
      name: "AVTP address acquisition",
      frame: avtp(`fe 01 0810 0000000000000000 91e0f0000102 0008 000000000000 0000`),
      layers: ["avtp"],
      except: {
        maap: FORMAT,
      },
    },
  ],
};
