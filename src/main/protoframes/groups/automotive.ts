import type { TemplateGroups } from "../prim.ts";
import { AVB } from "./automotive/avb.ts";
import { BUSSES } from "./automotive/busses.ts";
import { CHARGING, DIAGNOSTICS } from "./automotive/diagnostics.ts";
import { SOME_IP } from "./automotive/someip.ts";

export const AUTOMOTIVE: TemplateGroups = {
  "Automotive › SOME/IP": SOME_IP,
  "Automotive › Diagnostics & calibration": DIAGNOSTICS,
  "Automotive › Audio & video (AVB)": AVB,
  "Automotive › CAN, LIN & PDUs": BUSSES,
  "Automotive › Charging": CHARGING,
};
