/*
 * Supplies a SIP request over UDP and a response over TCP, the latter with the ports turned round.
 */
import { join, tcp, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const LINE = "tshark counts the line's end";

/**
 * The empty line must stay, as it ends the headers; our tree gives it a field of its own, eoh,
 * which needs an exception.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Subscription",
      frame: udp(
        5060,
        join("SUBSCRIBE sips:a@example.com SIP/2.0\r\nCall-ID: 1\r\nContent-Length: 0\r\n\r\n"),
      ),
      layers: ["sip"],
      except: { "/sip/h1": LINE, "/sip/h2": LINE, "/sip/eoh": "tshark leaves it out" },
    },
    {
      name: "Response over TCP",
      frame: tcp(49152, join("SIP/2.0 200 OK\r\nCall-ID: 1\r\nContent-Length: 0\r\n\r\n"), 5060),
      layers: ["sip"],
      except: { "/sip/h1": LINE, "/sip/h2": LINE, "/sip/eoh": "tshark leaves it out" },
    },
  ],
};
