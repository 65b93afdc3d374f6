/*
 * Supplies a syslog message whose priority yields two further fields.
 */
import { join, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

const BRACKETS = "tshark counts the brackets";

/**
 * The priority joins both values: 34 = 4 × 8 + 2, so facility 4 and severity 2.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Message with a priority",
      frame: udp(514, join("<34>Oct 11 22:14:15 tap su: failed")),
      layers: ["syslog"],
      except: {
        "/syslog/pri": BRACKETS,
        "/syslog/pri/facility": BRACKETS,
        "/syslog/pri/severity": BRACKETS,
      },
    },
  ],
};
