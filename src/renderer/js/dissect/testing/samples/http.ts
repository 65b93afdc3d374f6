/*
 * An HTTP request with a body and a response without one, their header lines numbered from h1.
 */
import { join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const LINE = "tshark counts the line's end";

/**
 * Content-Length must match the body, here the 5 bytes of hello. Status 204 allows no body, so the
 * response ends at its empty line.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Request with a body",
      frame: tcp(
        80,
        join("POST /unit HTTP/1.1\r\nHost: tap.example\r\nContent-Length: 5\r\n\r\nhello"),
      ),
      layers: ["http"],
      except: { "/http/line": LINE, "/http/h1": LINE, "/http/h2": LINE },
    },
    {
      name: "Response",
      frame: tcp(49152, join("HTTP/1.1 204 No Content\r\nServer: tap\r\n\r\n"), 80),
      layers: ["http"],
      except: { "/http/line": LINE, "/http/h1": LINE },
    },
  ],
};
