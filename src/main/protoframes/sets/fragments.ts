import { wording } from "../../../core/shared/wording.ts";
import { fill } from "../bytes.ts";
import { CLIENT, pieces, SERVER } from "../hosts.ts";
import { tcp, udp } from "../layers.ts";
import { echoReply, echoRequest } from "../ping.ts";
import { MS, type SetPlan, US } from "../set.ts";

/** What fits an Ethernet frame, and the least that a piece can hold. */
const LONGEST = 1480;
const SHORTEST = 8;

const PING = 0x0f4a;
const PING_BYTES = 2000;

export const FRAGMENTS: SetPlan = {
  id: "fragments",
  name: wording("IPv4 fragments"),
  why: wording(
    "a datagram in three pieces, a long ping whose answer comes last piece first, and a TCP SYN cut so small that no piece shows both its ports and its flags - what reassembly has to put together, and what a filter that looks at single packets misses",
  ),
  gaps: [
    ...[10 * US, 10 * US, 1 * MS],
    ...[10 * US, 1 * MS, 10 * US, 1 * MS],
    ...[10 * US, 10 * US, 5 * MS],
  ],
  build: () => [
    ...pieces(CLIENT, SERVER, 0xf001, 17, udp(CLIENT.ip, SERVER.ip, 49152, 9, fill(4000, 0xf1)), [
      0,
      LONGEST,
      2 * LONGEST,
    ]),
    ...pieces(CLIENT, SERVER, 0xf002, 1, echoRequest(PING, PING_BYTES), [0, LONGEST]),
    ...pieces(SERVER, CLIENT, 0xf003, 1, echoReply(PING, PING_BYTES), [0, LONGEST]).reverse(),
    ...pieces(
      CLIENT,
      SERVER,
      0xf004,
      6,
      tcp(CLIENT.ip, SERVER.ip, 49155, 80, 0xf0000, { flags: "S" }),
      [0, SHORTEST, 2 * SHORTEST],
    ),
  ],
};
