/*
 * Takes a sealed firmware image through the running application into the simulated unit's flash,
 * and checks that its plain form does not outlive the write. The tests talk to the application
 * from inside its window, then compare the answers with its log, its temporary files and the
 * unit's flash file. They share one Manager and must run in order: the second test writes the
 * sealed file that the third uses, and the third ends the application.
 */
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { simGet, simPlug, simReset, simSet } from "../sim/control.ts";
import { bitstream } from "../sim/images.ts";
import * as fwseal from "../src/main/fwseal.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

const HERON_PLUS = 12;
const BITSTREAM = 2;
const units = process.env.KELVANE_SIM_DIR ?? "";
const image = bitstream(495, false, [HERON_PLUS]);
const sealed = join(units, "image.bit.kvf");

let manager: Manager;
let id: number;

beforeAll(async () => {
  // The key's place is set before the key is made and before the Manager starts, because what is
  // sealed here has to be opened there.
  process.env.KELVANE_FIRMWARE_KEY = join(units, "firmware.key");
  fwseal.ensureKey();
  simReset();
  simSet("*", "speed", 20);
  simPlug("tap");
  manager = await startManager();
  id = await until(() => ask<number | undefined>("(await unit())?.id"));
});
afterAll(() => manager.stop());

/** In the window, where `unit()` is the unit as listed now. */
function ask<Answer>(expression: string): Promise<Answer> {
  // The first call subscribes to the device list and later calls reuse that subscription. The
  // promise resolves with the first list that has a unit, while latest keeps following the newest
  // one.
  return manager.page.evaluate(`(async () => {
    globalThis.listed ??= new Promise((resolve) => {
      kelvane.onDevices(({ devices }) => {
        globalThis.latest = devices[0];
        if (devices[0]) resolve();
      });
    });
    const unit = async () => (await globalThis.listed, globalThis.latest);
    return ${expression};
  })()`) as Promise<Answer>;
}

/**
 * The path becomes part of a script, so it is quoted as a string literal. A backslash or a
 * quotation mark in it would break the expression otherwise.
 */
const start = (file: string) =>
  ask(`kelvane.fwStart(${id}, ${JSON.stringify(file)}, ${BITSTREAM})`);

/** The plain images among the application's temporary files. */
const opened = () =>
  readdirSync(join(manager.home, "tmp"), { recursive: true, withFileTypes: true }).filter(
    (entry) => entry.isFile() && readFileSync(join(entry.parentPath, entry.name)).equals(image),
  );

test("an altered image is refused before the unit hears of it", async () => {
  const bytes = fwseal.seal(image);
  // A single bit is flipped: a byte of 0x40 would become 0x41.
  bytes.writeUInt8(bytes.readUInt8(5000) ^ 1, 5000);
  const altered = join(units, "altered.bit.kvf");
  writeFileSync(altered, bytes);
  expect(await start(altered)).toEqual({ error: expect.stringContaining("was altered") });
  expect(await manager.logged(/\[fw\]/)).toContain(`[fw] ${altered}: `);
  // The refusal must come before the unit is asked to start an update.
  expect(manager.log()).not.toContain("fwUpdateStart");
  expect(opened()).toEqual([]);
});

test("a sealed image reaches the unit's flash, and nothing of it stays behind", async () => {
  writeFileSync(sealed, fwseal.seal(image));
  expect(await start(sealed)).toBe(true);
  // One plain copy exists while the write runs. It is what the last check finds gone.
  expect(opened()).toHaveLength(1);
  const end = await until(async () => {
    const answer = await ask<{ ret: number }>(`kelvane.fwProgress(${id})`);
    // An answer of -13 means that the write goes on, and no answer at all is also asked for again.
    return answer?.ret !== -13 && answer;
  }, 30_000);
  expect(end).toEqual({ ret: 0, progress: 100 });
  expect(opened()).toEqual([]);
  expect(readFileSync(join(units, "tap.hw")).equals(image)).toBe(true);
  expect(simGet("tap", "violations")).toBe("0");
});

test("an application that ends with the write leaves nothing open either", async () => {
  expect(await start(sealed)).toBe(true);
  // The window closes in the middle of the write, so the application has to stay until that ends
  // and remove the plain copy itself.
  await manager.page.close();
  await manager.ended;
  expect(manager.log()).toContain("quitting when it ends");
  expect(opened()).toEqual([]);
});
