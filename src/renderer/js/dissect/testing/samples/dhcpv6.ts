/*
 * Two DHCPv6 solicits, one sent directly and one wrapped by a relay, with the options that tshark
 * shows in more detail.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const PARTS = "tshark takes the value further apart";

/**
 * Options count from 0 in wire order, so opt2 is the option request (0006). The relayed message is
 * 000e = 14 bytes: 4 of header, 4 of option header and 6 of identifier.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "DHCPv6 solicit",
      frame: udp(
        547,
        fromHex(`01 123456 0001 000a 0003 0001 001b213a4f5e 000e 0000 0006 0004 0017 0018
          0008 0002 0000 0003 000c 00000001 00000e10 00001518`),
        546,
      ),
      layers: ["dhcpv6"],
      except: { "/dhcpv6/opt2/value": PARTS, "/dhcpv6/opt4/value": PARTS },
    },
    {
      name: "DHCPv6 solicit from a relay",
      frame: udp(
        547,
        fromHex(`0c 00 20010db8000100000000000000000001 fe80000000000000021b21fffe3a4f5e
          0009 000e 01 123456 0001 0006 0003 0001 0a0b`),
        547,
      ),
      layers: ["dhcpv6"],
      except: { "/dhcpv6/opt0/value": PARTS },
    },
  ],
};
