import { txt } from "../bytes.ts";
import type { Dissector } from "../nodes.ts";
import { asData, type Family } from "../sets.ts";
import { fixed } from "./rows.ts";

// Zabbix agents, by that system's manual. Least significant byte first.
//
//  "ZBXD" | flags 1 | length 4 | reserved 4 | text …

const message = fixed("zabbix", "Zabbix Protocol", [
  ["magic", "Header", 4, "text"],
  ["flags", "Flags", 1, "hex"],
  ["len", "Length", 4, "le", { len: (at, _f, n) => [at + 8, at + 8 + n] }],
  ["rsv", "Reserved", 4, "le"],
  ["json", "Data", -1, "text"],
]);

/** Old agents send texts without a header, and a long message goes on in further segments. */
const zabbix: Dissector = (ctx, at, end) =>
  (txt(ctx.f, at, Math.min(at + 4, end)) === "ZBXD" ? message : asData)(ctx, at, end);

export const zabbixFamily: Family = {
  tcp: { 10050: zabbix, 10051: zabbix },
  short: { zabbix: "Zabbix" },
};
