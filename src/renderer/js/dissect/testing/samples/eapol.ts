/*
 * Four 802.1X frames to one group address: a start, two EAP packets and a key agreement.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const GROUP = "0180c2000003";

const BODY = "tshark has a layer for the body";

/**
 * Zeros fill the first three to 46 bytes, Ethernet's shortest payload: the identity has 4 + 10 +
 * 32. They lie past the stated length and so form the data layer. The key agreement has 0040 = 64
 * bytes of body, needs no padding and has no such layer.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "EAPoL start",
      frame: ether(0x888e, join(fromHex("02 01 0000"), new Uint8Array(42)), GROUP),
      layers: ["eapol", "data"],
    },
    {
      name: "EAP identity",
      frame: ether(
        0x888e,
        join(fromHex("01 00 000a 02 07 000a 01"), "alice", new Uint8Array(32)),
        GROUP,
      ),
      layers: ["eapol", "data"],
      except: { eap: BODY },
    },
    {
      name: "EAP challenge",
      frame: ether(
        0x888e,
        join(fromHex(`01 00 0016 01 08 0016 04 10 ${"5a".repeat(16)}`), new Uint8Array(20)),
        GROUP,
      ),
      layers: ["eapol", "data"],
      except: { eap: BODY },
    },
    {
      name: "MACsec key agreement",
      frame: ether(
        0x888e,
        fromHex(`03 05 0040
          01 10 e02c 001b213a4f5e0001 000102030405060708090a0b 00000001 0080c201
          00112233445566778899aabbccddeeff
          ${"a5".repeat(16)}`),
        GROUP,
      ),
      layers: ["eapol"],
      except: { mka: BODY, "/eapol/flags": "tshark shows only the parts" },
    },
  ],
};
