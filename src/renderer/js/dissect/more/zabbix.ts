/*
 * Lays out a Zabbix message as a table of fields, whose length counts the text behind the reserved
 * bytes, and offers it on two TCP ports.
 */
import type { Family } from "../sets.ts";
import { fixed } from "./readers.ts";

//  "ZBXD" | flags 1 | length 4 | reserved 4 | text …   little-endian

const zabbix = fixed("zabbix", "Zabbix Protocol", [
  ["magic", "Header", 4, "text"],
  ["flags", "Flags", 1, "hex"],
  ["len", "Length", 4, "le", { len: (at, _f, n) => [at + 8, at + 8 + n] }],
  ["rsv", "Reserved", 4, "le"],
  ["json", "Data", -1, "text"],
]);

export const zabbixFamily: Family = {
  tcp: { 10050: zabbix, 10051: zabbix },
  short: { zabbix: "Zabbix" },
};
