/*
 * Runs the naming rules against stored settings and remembered captures. Settings saved by unit
 * address feed the batch start, where units sharing a folder get different names. Places
 * remembered by address feed the single start, which avoids the names of running captures. Both
 * stores outlive a single case, so each case writes the entries it depends on.
 */
import { expect, it } from "vitest";
import type { CaptureConfig } from "../../../core/shared/captureconfig.ts";
import type { DeviceRecord } from "../types.ts";
import { defaultCaptureConfig, loadCaptureConfig, saveCaptureConfig } from "./config.ts";
import { batchConfigs, freePattern, patternFault, unitTag } from "./names.ts";
import { rememberCapture } from "./place.ts";

const DEFAULT = "capture_%N_%Y%M%D%H%m%s.pcapng";

/**
 * The id becomes the address's last digit, so it must stay below ten.
 */
const unit = (id: number, alias: string | null = null) => ({
  id,
  alias,
  mac: `02:00:00:00:00:0${id}`,
});

function stored(id: number, more: Partial<CaptureConfig>) {
  saveCaptureConfig(unit(id).mac, { ...defaultCaptureConfig(""), ...more });
}

it("makes a unit's name fit for a file's name", () => {
  expect(unitTag(unit(1))).toBe("02-00-00-00-00-01");
  expect(unitTag(unit(1, " Lab / rack #4. "))).toBe("Lab-rack-4.");
  expect(unitTag(unit(7, "測定器"))).toBe("7");
  expect(unitTag({ id: 0, mac: null, alias: null })).toBe("0");
});

it("names what keeps a pattern from being a file's name", () => {
  // The last one has just 104 characters as written; only its expanded example exceeds the limit.
  const faulty = ["lab/%N.pcapng", "lab\\%N", "50%", "%d.pcapng", "%%N", "%N".repeat(52)];
  expect(faulty.map((pattern) => patternFault(pattern) !== null)).toEqual(faulty.map(() => true));
  expect(["", DEFAULT, "%N%Y%y%M%D%H%m%s"].map(patternFault)).toEqual([null, null, null]);
});

it("lets no two units write to one file", () => {
  stored(1, { directory: "C:\\Captures\\Lab\\", pattern: "" });
  stored(2, { directory: "c:/captures//lab", pattern: "own_%N.pcapng" });
  stored(3, { directory: "D:/alone", pattern: "own_%N.pcapng" });
  const configs = batchConfigs(
    [unit(1, "Core"), unit(2, "core"), unit(3), unit(4), unit(5, "Edge")],
    "/home/me/Documents",
  );
  // Units 1 and 2 share a folder despite slashes and case, and their tags differ only in case, so
  // both get their address digits. Unit 3 is alone and keeps its pattern.
  expect([...configs].map(([id, { directory, pattern }]) => [id, directory, pattern])).toEqual([
    [1, "C:\\Captures\\Lab\\", `Core-020000000001_${DEFAULT}`],
    [2, "c:/captures//lab", "core-020000000002_own_%N.pcapng"],
    [3, "D:/alone", "own_%N.pcapng"],
    [4, "/home/me/Documents", `02-00-00-00-00-04_${DEFAULT}`],
    [5, "/home/me/Documents", `Edge_${DEFAULT}`],
  ]);
  // The prefix belongs to this start alone; stored, it would pile up with each batch.
  expect(loadCaptureConfig(unit(2).mac)?.pattern).toBe("own_%N.pcapng");
});

it("keeps clear of the files of captures that run", () => {
  const running = (id: number, more: Partial<DeviceRecord> = {}) =>
    ({ ...unit(id), running: true, elsewhere: false, ...more }) as DeviceRecord;
  const place = { directory: "/Captures/", pattern: "" };
  for (const id of [1, 2, 3]) rememberCapture(unit(id).mac, place);
  const chosen = (...listed: DeviceRecord[]) => freePattern(unit(9, "Edge"), place, listed);
  expect(chosen(running(1, { running: false }), running(2, { elsewhere: true }))).toBe("");
  expect(chosen(running(1))).toBe(`Edge_${DEFAULT}`);
  // Differs from the second candidate only in case, so the third, with address digits, is chosen.
  rememberCapture(unit(2).mac, { directory: "/captures", pattern: `edge_${DEFAULT}` });
  expect(chosen(running(1), running(2))).toBe(`Edge-020000000009_${DEFAULT}`);
  expect(freePattern(unit(9), { ...place, pattern: "own_%N" }, [running(1)])).toBe("own_%N");
});
