import { BANK_SIZE, DROPPED_SLOT, PORT_SLOTS } from "../../../core/shared/counters.ts";
import { BOTH, type PerPort } from "../../../core/shared/ports.ts";
import type { PortStatistics } from "../../../core/shared/unitrecords.ts";
import * as capture from "../../capture.ts";

/**
 * The one door between the device objects and the device library. A failed read answers null and a
 * failed write false; nothing throws.
 */
export class ControlDevice {
  /** The units that the library has listed, by id: it is asked once for each. */
  readonly #listed = new Set<number>();

  get supported(): boolean {
    return capture.available();
  }

  /** Opens nothing: the library owns the handles of the units and their lifetime. */
  open(): boolean {
    return capture.available();
  }

  close(): void {}

  readonly ids = capture.deviceIds;
  readonly familyOf = capture.familyOf;
  readonly deviceTypeOf = capture.deviceType;
  readonly capabilitiesOf = capture.capabilities;
  readonly versionsOf = capture.versions;
  readonly mac = capture.macOf;
  readonly extraInfo = capture.extraInfo;
  readonly reset = capture.restartDevice;
  readonly injectMarker = capture.setMarker;

  readonly fpgaRead = capture.fpgaRead;
  readonly fpgaWrite = capture.fpgaWrite;
  readonly tunnelRead = capture.tunnelRead;
  readonly tunnelWrite = capture.tunnelWrite;

  readonly featureMaskApi = capture.featureMask;
  readonly powerMonitorApi = capture.powerMonitor;
  readonly powerClearApi = capture.powerClear;
  readonly gtDrpApi = capture.gtDrp;
  readonly speed10GGet = capture.speedMode10G;
  readonly speed10GSet = capture.setSpeedMode10G;
  readonly linkStatusOf = capture.linkStatus;

  readonly typeFilterGet = capture.typeFilterGet;
  readonly typeFilterSet = capture.typeFilterSet;
  readonly typeFilterSave = capture.typeFilterSave;
  readonly savedTypeFilterGet = capture.savedTypeFilterGet;
  readonly fieldFilterGet = capture.fieldFilterGet;
  readonly fieldFilterSet = capture.fieldFilterSet;
  readonly fieldFilterSave = capture.fieldFilterSave;
  readonly savedFieldFilterGet = capture.savedFieldFilterGet;
  readonly dpiGet = capture.dpiGet;
  readonly dpiSet = capture.dpiSet;
  readonly dpiSave = capture.dpiSave;
  readonly savedDpiGet = capture.savedDpiGet;

  readonly pktgenStartApi = capture.pktgenStart;
  readonly pktgenStopApi = capture.pktgenStop;
  readonly pktgenStatusApi = capture.pktgenStatus;

  // These take the library's handle, as `apiHandle` answers it.
  readonly pktgenLoadApi = capture.pktgenLoad;
  readonly pktgenProfileSetApi = capture.pktgenProfileSet;
  readonly pktgenProfileGetApi = capture.pktgenProfileGet;
  readonly pktgenRouteApi = capture.pktgenRoute;
  readonly pktgenRouteGetApi = capture.pktgenRouteGet;
  readonly pktgenPpsApi = capture.pktgenPps;
  readonly pktgenPpsSetApi = capture.pktgenPpsSet;

  /** The library's handle of a unit it lists: the id itself. Null for a unit it does not list. */
  apiHandle(id: number): number | null {
    if (!this.#listed.has(id) && !capture.deviceIds().includes(id)) return null;
    this.#listed.add(id);
    return id;
  }

  /** In the layout of the 10 Gb/s family, whatever model the unit speaks; the others drop nothing. */
  counters(id: number): capture.CounterBank | null {
    const bank = capture.statistics(id);
    if (bank) return bank;
    const perPort = capture.statisticsV1(id);
    return perPort && { counters: bankOf(perPort.ports), dropped: 0 };
  }
}

function bankOf(ports: PerPort<PortStatistics>): number[] {
  const bank = new Array<number>(BANK_SIZE).fill(0);
  for (const p of BOTH) {
    const [port, slots] = [ports[p], PORT_SLOTS[p]];
    bank[slots.valid] = port.totalValid;
    bank[slots.crcErrors] = port.crcError;
    bank[slots.bytes] = port.bytes;
    bank[slots.under64] = port.lessThan64;
    bank[slots.over1518] = port.moreThan1518;
    bank[slots.dropped] = port.hardwareDropped;
  }
  bank[DROPPED_SLOT] = ports[0].hardwareDropped + ports[1].hardwareDropped;
  return bank;
}
