import type { TemplateGroups } from "../prim.ts";
import { AIRCRAFT } from "./avionics/aircraft.ts";
import { SIMULATION } from "./avionics/simulation.ts";
import { TELEMETRY } from "./avionics/telemetry.ts";

export const AVIONICS_AND_DEFENCE: TemplateGroups = {
  "Avionics & Defence › Aircraft networks": AIRCRAFT,
  "Avionics & Defence › Telemetry": TELEMETRY,
  "Avionics & Defence › Simulation & unmanned systems": SIMULATION,
};
