/*
 * Supplies RMCP frames that carry IPMI or ASF messages. Exception keys with a slash are paths to
 * our fields, while plain ones such as ipmb name a tshark layer.
 */
import { fromHex, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const SESSION = "tshark has a layer of its own for the session";
const MESSAGE = "we show it as bytes";
const ASF = "tshark has a layer of its own for the message";

/**
 * Authentication type 00 has no code, so the message length follows the two session numbers
 * directly; type 02 puts 16 bytes before it. In the IPMI 2.0 request the length is two bytes, low
 * byte first: 2000 is 32.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "IPMI request without a session",
      frame: udp(623, fromHex("06 00 ff 07 00 00000000 00000000 09 20 18 c8 81 00 38 0e 04 35")),
      layers: ["rmcp"],
      except: { "/rmcp": SESSION, ipmi_session: SESSION, ipmb: MESSAGE },
    },
    {
      name: "ASF presence ping",
      frame: udp(623, fromHex("06 00 ff 06 000011be 80 00 00 00")),
      layers: ["rmcp"],
      except: { "/rmcp": ASF, asf: ASF },
    },
    {
      name: "IPMI request with an authentication code",
      frame: udp(
        623,
        fromHex(`06 00 ff 07 02 01000000 44332211 00112233445566778899aabbccddeeff
          07 20 18 c8 81 00 01 7e`),
      ),
      layers: ["rmcp"],
      except: { "/rmcp": SESSION, ipmi_session: SESSION, ipmb: MESSAGE },
    },
    {
      name: "IPMI 2.0 open session request",
      frame: udp(
        623,
        fromHex(`06 00 ff 07 06 10 00000000 00000000 2000
          00 00 0000 a4a3a2a0 00000008 01000000 01000008 01000000 02000008 01000000`),
      ),
      layers: ["rmcp"],
      except: { "/rmcp": SESSION, ipmi_session: SESSION },
    },
  ],
};
