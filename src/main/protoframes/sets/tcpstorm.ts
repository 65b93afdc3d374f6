import { wording } from "../../../core/shared/wording.ts";
import { type Bytes, cat, fill, hex } from "../bytes.ts";
import { conversation } from "../conversation.ts";
import { httpAnswer, httpGet } from "../http.ts";
import { MS, type SetPlan, US } from "../set.ts";

/** The client's address is drawn anew each lap, so it comes from no net of the address plan. */
const CLIENT_IP = "100.64.0.1";

const BODY = fill(7000, 0x5707);
const RESPONSE = cat(httpAnswer("application/octet-stream", BODY.length, "close"), BODY);
const MSS = 1460;
const piece = (i: number): Buffer => RESPONSE.subarray(i * MSS, (i + 1) * MSS);

/** Segments of up to 1460 bytes, a window scale of 7, and selective acknowledgements. */
const OPTIONS = hex("02 04 05B4  01  03 03 07  04 02");

/** Half a round trip, and the time that the server thinks. */
const HALF = 500 * US;
const THINK = 1 * MS;

type Segment = [sender: "client" | "server", flags: string, gap: number, payload?: Bytes];

const FLOW: readonly Segment[] = [
  ["client", "S", HALF],
  ["server", "SA", HALF],
  ["client", "A", 10 * US],
  ["client", "PA", HALF + THINK, httpGet("/storm")],
  // As much of the answer as may go before it is acknowledged.
  ["server", "A", 2 * US, piece(0)],
  ["server", "A", 2 * US, piece(1)],
  ["server", "A", HALF, piece(2)],
  ["client", "A", HALF],
  ["server", "A", 2 * US, piece(3)],
  ["server", "PA", HALF, piece(4)],
  ["client", "A", 10 * US],
  ["client", "FA", HALF],
  ["server", "FA", HALF],
  ["client", "A", 1 * MS],
];

const RANDOM = 3;
const FROM_CLIENT = { srcMode: RANDOM, sportMode: RANDOM, dstMode: 0, dportMode: 0 };
const FROM_SERVER = { srcMode: 0, sportMode: 0, dstMode: RANDOM, dportMode: RANDOM };

export const TCPSTORM: SetPlan = {
  id: "tcpstorm",
  name: wording("TCP flow storm"),
  why: wording(
    "one complete TCP flow with real latencies (1 ms round trip, 1 ms server think time, the response paced by the ACKs), and the address modifiers set so that every loop is a new flow: the client address and port are drawn at random each lap. IP IDs count per direction inside each flow - what a flow table, a session counter or a connection-rate limit has to keep up with",
  ),
  gaps: FLOW.map(([, , gap]) => gap),
  mods: FLOW.map(([sender]) => (sender === "client" ? FROM_CLIENT : FROM_SERVER)),
  build: () => {
    const { seg } = conversation(1024, 80, {
      clientIp: CLIENT_IP,
      clientSeq: 0x2a000000,
      serverSeq: 0x6b000000,
      ids: { client: 0x1000, server: 0x8000 },
    });
    return FLOW.map(([sender, flags, , payload]) =>
      seg(sender === "client", flags, payload, flags.includes("S") ? OPTIONS : []),
    );
  },
};
