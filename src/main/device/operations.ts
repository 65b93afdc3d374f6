import { operations } from "../../core/shared/hostoperations.ts";
import { insist, insisting } from "../capture/refusals.ts";
import * as detector from "./detector.ts";
import type { Device } from "./device.ts";
import * as eyescan from "./eyescan.ts";
import * as filters from "./filters.ts";
import * as pktgen from "./pktgen.ts";
import * as registers from "./registers.ts";
import * as sfp from "./sfp.ts";

const { setSpeedMode, drp } = registers;
const { xadc, xadcClear, injectMarker, restart } = registers;
const { microburstSetRate, microburstGetRate } = detector;
const { eyeScanStart, eyeScanAbort } = eyescan;
const { typeFilter, setTypeFilter, saveTypeFilter, savedTypeFilter } = filters;
const { fieldFilter, setFieldFilter, saveFieldFilter, savedFieldFilter } = filters;
const { dpi, setDpi, saveDpi, savedDpi } = filters;
const { pktgenLoad, pktgenStart, pktgenStop, pktgenStatus, pktgenRoute, pktgenRouteGet } = pktgen;
const { pktgenPps, pktgenPpsSet, pktgenProfileSet, pktgenProfileGet } = pktgen;
const { sfpDom, sfpRead, sfpModule } = sfp;

/** A scan changes registers for a while: one refused call must neither end it nor leave them so. */
const fpgaPeek = insisting(registers.fpgaPeek);

/** The Link Scope silences the capture in the mask of the unit's functions. */
const fpgaPoke: typeof registers.fpgaPoke = (device, addr, bytes) =>
  addr === registers.REG.FEATURES && bytes.length === 1
    ? detector.writeFunctions(device, bytes[0] ?? 0)
    : insist(() => registers.fpgaPoke(device, addr, bytes));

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
