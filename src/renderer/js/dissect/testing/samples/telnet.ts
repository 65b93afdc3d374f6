/*
 * Supplies Telnet commands followed directly by plain text.
 */
import { fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const SUBOPTION = "tshark takes the suboption further apart";

/**
 * A suboption has no length: it runs from fffa to fff0, and the prompt begins after that.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Telnet negotiation and a prompt",
      frame: tcp(23, join(fromHex("fffd03 fffb01 fffa18 01 fff0"), "login: ")),
      layers: ["telnet"],
      except: { "/telnet/c2": SUBOPTION, "/telnet/d3": SUBOPTION },
    },
  ],
};
