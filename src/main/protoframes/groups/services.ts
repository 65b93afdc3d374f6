import type { TemplateGroups } from "../prim.ts";
import { ADDRESSES } from "./services/addresses.ts";
import { FILES_AND_PRINTING } from "./services/files.ts";
import { FLOWS } from "./services/flows.ts";
import { LOGINS } from "./services/logins.ts";
import { MANAGEMENT } from "./services/management.ts";
import { NAMES } from "./services/names.ts";
import { SEARCH } from "./services/search.ts";
import { SIMPLE_SERVICES } from "./services/simple.ts";
import { SNMP } from "./services/snmp.ts";
import { TIME } from "./services/time.ts";

export const SERVICES: TemplateGroups = {
  "Services › Addresses & ports": ADDRESSES,
  "Services › Names & discovery": [...NAMES, ...SEARCH],
  "Services › Time": TIME,
  "Services › Network management": [...SNMP, ...MANAGEMENT],
  "Services › Flow records": FLOWS,
  "Services › Logins": LOGINS,
  "Services › Files & printing": FILES_AND_PRINTING,
  "Services › Simple services": SIMPLE_SERVICES,
};
