/*
 * Supplies a Zabbix agent request, not compared with tshark.
 */
import { fromHex, join, tcp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * Length 0a000000 has its low byte first and counts the ten letters of the key.
 */
export const samples: FamilySamples = {
  samples: [
    {
      name: "Zabbix agent request",
      frame: tcp(10050, join("ZBXD", fromHex("01 0a000000 00000000"), "agent.ping")),
      layers: ["zabbix"],
      unjudged: "tshark doesn't know Zabbix",
    },
  ],
};
