/*
 * PPPoE session frames that carry link setup, a keep-alive, address setup and an IPv4 datagram.
 * The PPP protocol number after the PPPoE header picks the next layer.
 */
import { ether, fromHex, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Spread into the `except` of samples that have more differences, and used alone by the others.
 */
const HEAD = { "/pppoe/vt": "tshark shows only the two numbers in it" };
const AS_BYTES = "shown as bytes, not as a number";

/**
 * The PPPoE length counts the two bytes of protocol number: the first frame says 0x14 = 20 for 2 +
 * 18. What lies beyond it is padding and becomes the data layer; the datagram's frame has none. We
 * name 8021 lcp as well, since its messages have the same form.
 */
export const samples: FamilySamples = {
  protos: { pppoe: "pppoes" },
  samples: [
    {
      name: "PPPoE session that configures the link",
      frame: ether(
        0x8864,
        join(
          fromHex("11 00 0011 0014 c021 01 01 0012 0104 05d4 0304 c023 0506 12345678"),
          new Uint8Array(20),
        ),
      ),
      layers: ["pppoe", "ppp", "lcp", "data"],
      except: {
        ...HEAD,
        "/lcp/opt0/value": AS_BYTES,
        "/lcp/opt1/value": AS_BYTES,
        "/lcp/opt2/value": AS_BYTES,
      },
    },
    {
      name: "PPPoE session that is kept alive",
      frame: ether(
        0x8864,
        join(fromHex("11 00 0011 000a c021 09 01 0008 11223344"), new Uint8Array(30)),
      ),
      layers: ["pppoe", "ppp", "lcp", "data"],
      except: HEAD,
    },
    {
      name: "PPPoE session that asks for an address",
      frame: ether(
        0x8864,
        join(fromHex("11 00 0011 000c 8021 01 01 000a 0306 0a000001"), new Uint8Array(28)),
      ),
      layers: ["pppoe", "ppp", "lcp", "data"],
      except: { ...HEAD, "/lcp": "tshark calls it ipcp", ipcp: "called lcp" },
    },
    {
      name: "PPPoE session with a datagram",
      frame: ether(
        0x8864,
        fromHex(`11 00 0011 001e 0021
          4500 001c 0001 0000 40 01 66dd 0a000001 0a010002 08 00 f7fd 0001 0001`),
      ),
      layers: ["pppoe", "ppp", "icmp"],
      except: HEAD,
    },
  ],
};
