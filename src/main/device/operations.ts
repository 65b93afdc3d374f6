import { operations } from "../../core/shared/hostoperations.ts";
import * as detector from "./detector.ts";
import type { Device } from "./device.ts";
import * as eyescan from "./eyescan.ts";
import * as filters from "./filters.ts";
import * as pktgen from "./pktgen.ts";
import * as registers from "./registers.ts";
import * as sfp from "./sfp.ts";

const { setSpeedMode, fpgaPeek, fpgaPoke, drp } = registers;
const { xadc, xadcClear, injectMarker, restart } = registers;
const { microburstSetRate, microburstGetRate } = detector;
const { eyeScanStart, eyeScanAbort } = eyescan;
const { typeFilter, setTypeFilter, saveTypeFilter, savedTypeFilter } = filters;
const { fieldFilter, setFieldFilter, saveFieldFilter, savedFieldFilter } = filters;
const { dpi, setDpi, saveDpi, savedDpi } = filters;
const { pktgenLoad, pktgenStart, pktgenStop, pktgenStatus, pktgenRoute, pktgenRouteGet } = pktgen;
const { pktgenPps, pktgenPpsSet, pktgenProfileSet, pktgenProfileGet } = pktgen;
const { sfpDom, sfpRead, sfpModule } = sfp;

/** The operations that the window may call by name; their arguments are the window's to get right. */
export const OPERATIONS = operations<"dev", Device>({
  setSpeedMode,
  microburstSetRate,
  microburstGetRate,
  fpgaPeek,
  fpgaPoke,
  drp,
  xadc,
  xadcClear,
  eyeScanStart,
  eyeScanAbort,
  typeFilter,
  setTypeFilter,
  saveTypeFilter,
  savedTypeFilter,
  fieldFilter,
  setFieldFilter,
  saveFieldFilter,
  savedFieldFilter,
  dpi,
  setDpi,
  saveDpi,
  savedDpi,
  injectMarker,
  restart,
  pktgenLoad,
  pktgenRoute,
  pktgenRouteGet,
  pktgenPps,
  pktgenPpsSet,
  pktgenStart,
  pktgenStop,
  pktgenProfileSet,
  pktgenProfileGet,
  pktgenStatus,
  sfpDom,
  sfpRead,
  sfpModule,
});
