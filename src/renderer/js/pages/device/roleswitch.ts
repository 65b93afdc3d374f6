/**
 * Units of 10 Gb/s capture or generate, whichever bitstream they run. A switch writes the other one
 * and restarts the unit, which comes back with new pages: how it goes is kept here, by address.
 */

import { messageOf } from "../../../../core/shared/failure.ts";
import type { FirmwareImage } from "../../../../core/shared/unitrecords.ts";
import { capturesHere, stopCapture } from "../../diskcapture/control.ts";
import { flashFirmware } from "../../fwflash.ts";
import { t } from "../../i18n.ts";
import { named } from "../../phrases.ts";
import type { DeviceRecord, PageContext } from "../../types.ts";
import { notice, unitKey, unitName } from "../../ui.ts";
import { redraw } from "./updates.ts";

export type Role = "capture" | "generator";

export const FW_LABEL: Readonly<Record<Role, string>> = {
  capture: "Packet Capture, Microburst Detector, Tunnel Termination, Link Scope",
  generator: "Packet Generator",
};

/** Inside a sentence. */
const FW_SHORT: Readonly<Record<Role, string>> = {
  capture: "Packet Capture",
  generator: "Packet Generator",
};

export interface RoleSwitch {
  readonly role: Role;
  readonly busy: boolean;
  /** 0 to 100. */
  readonly pct: number;
  readonly state: "done" | "failed" | null;
  readonly text: string;
  /** Written, but the unit was not seen back in time. */
  readonly notBack: boolean;
}

const SWITCHES = new Map<string, RoleSwitch>();

const BACK_MS = 90_000;
/** There is nothing to count while the unit restarts: the bar walks on as it usually takes. */
const WALK_MS = 25_000;
const WALK_STEP_MS = 250;

export const roleOf = ({ fpgaKind }: DeviceRecord): Role =>
  fpgaKind === "generator" ? "generator" : "capture";

/** A unit that came back late settles how its switch went. */
export function switchOf(unit: DeviceRecord): RoleSwitch | null {
  const key = unitKey(unit);
  const found = SWITCHES.get(key);
  if (!found?.notBack || found.busy || !unit.fpgaKind) return found ?? null;
  const running = roleOf(unit);
  const settled: RoleSwitch =
    running === found.role
      ? { ...found, notBack: false, state: "done", text: "" }
      : {
          ...found,
          notBack: false,
          text: t("back, but still on the {k} firmware: switch again", { k: t(FW_SHORT[running]) }),
        };
  SWITCHES.set(key, settled);
  return settled;
}

/**
 * Where the bar stands at each report. The flash is made ready and then written, each counted from
 * 0, so a report that falls back begins the second phase.
 */
function switchProgress(): (report: number) => number {
  let previous = 0;
  let writing = false;
  return (report) => {
    if (report + 2 < previous) writing = true;
    previous = report;
    return writing ? 20 + report * 0.7 : report * 0.2;
  };
}

/** Ends when the unit is back on the other bitstream, or was given up. */
export async function switchRole(
  context: PageContext,
  unit: DeviceRecord,
  role: Role,
  { path }: FirmwareImage,
): Promise<void> {
  const key = unitKey(unit);
  let entry: RoleSwitch = {
    ...{ role, busy: true, pct: 0, state: null, notBack: false },
    text: t("Switching firmware type…"),
  };
  const tell = (news: Partial<RoleSwitch>) => {
    entry = { ...entry, ...news };
    SWITCHES.set(key, entry);
    redraw();
  };
  const moveTo = (pct: number) => tell({ pct: Math.max(entry.pct, pct) });
  const now = () => context.devices().find((each) => unitKey(each) === key);
  const positionOf = switchProgress();
  let walk = 0;
  function startWalk(): void {
    if (walk) return;
    const began = performance.now();
    walk = window.setInterval(
      () => moveTo(90 + 9 * Math.min(1, (performance.now() - began) / WALK_MS)),
      WALK_STEP_MS,
    );
  }

  tell({});
  let written = false;
  let back = false;
  let warning = "";
  try {
    if (capturesHere(unit)) await stopCapture(unit);
    const result = await flashFirmware({
      deviceId: unit.id,
      path,
      kind: "fpga",
      backMs: BACK_MS,
      present: () => now() !== undefined,
      arrived() {
        const listed = now();
        return !!listed?.fpgaKind && roleOf(listed) === role;
      },
      idNow: () => now()?.id ?? null,
      onProgress: (report) => moveTo(positionOf(report)),
      onStatus(text, look) {
        if (look === "bad") tell({ text });
        else if (look === "warn") warning = text;
        else if (!look) startWalk();
      },
    });
    written = result.ok;
    back = result.rebooted;
  } catch (failure) {
    tell({ text: messageOf(failure) });
  }
  clearInterval(walk);
  const over = { busy: false, pct: 100 };
  if (written && back) return tell({ ...over, state: "done", text: warning });
  tell({ ...over, state: "failed", notBack: written });
  if (!now()) void notice("Switch firmware", named(unitName(unit), entry.text)); // no page shows it
}
