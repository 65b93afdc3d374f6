import { wording } from "../../../core/shared/wording.ts";
import { ascii, cat } from "../bytes.ts";
import { conversation, SYN_OPTS, SYNACK_OPTS } from "../conversation.ts";
import { addressAnswer, addressQuery } from "../dns.ts";
import { httpAnswer, httpGet } from "../http.ts";
import { MS, type SetPlan, US } from "../set.ts";

const PAGE = ascii(
  [
    "<!doctype html>",
    "<html><head><title>Kelvane generator</title></head>",
    "<body><h1>Prepared frames</h1><p>This page was never served by anything.</p>",
    ...Array<string>(40).fill(
      "<p>A line of the page, so the body needs more than one segment.</p>",
    ),
    "</body></html>",
  ]
    .map((line) => `${line}\n`)
    .join(""),
);
const RESPONSE = cat(httpAnswer("text/html", PAGE.length, "keep-alive"), PAGE);
/** The rest is longer than an Ethernet frame may be, on purpose: two segments, not three. */
const FIRST_SEGMENT = 1400;

export const WEB: SetPlan = {
  id: "web",
  name: wording("DNS lookup and HTTP fetch"),
  why: wording(
    "the name resolved, then the page fetched in clear: the readable counterpart to the TLS set, and what a filter matching on URLs or hostnames needs to see",
  ),
  gaps: [
    ...[2 * MS, 300 * US, 400 * US, 400 * US, 20 * US, 1200 * US],
    ...[100 * US, 10 * US, 400 * US, 3 * MS, 400 * US, 300 * US, 5 * MS],
  ],
  build: () => {
    const { seg } = conversation(49153, 80, { clientSeq: 0x30000, serverSeq: 0x70000 });
    return [
      addressQuery(),
      addressAnswer(),
      seg(true, "S", [], SYN_OPTS),
      seg(false, "SA", [], SYNACK_OPTS),
      seg(true, "A"),
      seg(true, "PA", httpGet("/index.html", "Connection: keep-alive")),
      seg(false, "A"),
      seg(false, "A", RESPONSE.subarray(0, FIRST_SEGMENT)),
      seg(false, "PA", RESPONSE.subarray(FIRST_SEGMENT)),
      seg(true, "A"),
      seg(true, "FA"),
      seg(false, "FA"),
      seg(true, "A"),
    ];
  },
};
