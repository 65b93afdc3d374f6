/*
 * IKE, NAT keepalive and ESP samples on ports 500 and 4500. On 4500 the first bytes tell them
 * apart: four zeros mark IKE, a lone ff is a keepalive, and another value is the index of ESP.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const SPI = "0102030405060708";
/**
 * Each payload names the next: 21, 22, 28, then 00. The total 7c = 124 is the 28-byte header and
 * payloads of 40, 32 and 24, so a resized payload needs both its own length and this total
 * changed.
 */
const INIT = `${SPI} 0000000000000000 21 20 22 08 00000000 0000007c
  22 00 0028 00 00 0024 01 01 00 03 0300000c 0100000c 800e0100 03000008 0200 0005 00000008 0400 001f
  28 00 0020 001f 0000 ${"a5".repeat(24)}
  00 00 0018 ${"5a".repeat(20)}`;

const IN_UDP = "tshark has a layer for the encapsulation itself";
const OWN_TYPE = "shown with its size, by tshark with its type";
const PAYLOADS = { "/isakmp/pl0": OWN_TYPE, "/isakmp/pl1": OWN_TYPE, "/isakmp/pl2": OWN_TYPE };

/**
 * The four zeros before INIT stay outside its stated length.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "IKEv2 start",
      frame: udp(500, fromHex(INIT), 500),
      layers: ["isakmp"],
      except: PAYLOADS,
    },
    {
      name: "IKEv2 start behind address translation",
      frame: udp(4500, fromHex(`00000000 ${INIT}`), 4500),
      layers: ["isakmp"],
      except: { ...PAYLOADS, udpencap: IN_UDP },
    },
    {
      name: "IKEv1 quick mode, encrypted",
      frame: udp(
        500,
        fromHex(`${SPI} 1112131415161718 08 10 20 01 12345678 0000003c ${"a5".repeat(32)}`),
        500,
      ),
      layers: ["isakmp"],
    },
    {
      name: "NAT keepalive",
      frame: udp(4500, fromHex("ff"), 4500),
      layers: ["natt"],
      except: { "/natt": IN_UDP, udpencap: IN_UDP },
    },
    {
      name: "ESP in UDP",
      frame: udp(4500, fromHex(`00001000 00000007 ${"a5".repeat(40)}`), 4500),
      layers: ["esp"],
      except: { udpencap: IN_UDP },
    },
  ],
};
