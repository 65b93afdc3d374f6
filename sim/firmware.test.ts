/*
 * Runs firmware updates against simulated units and compares three things: the code an update ends
 * with, the flash files it leaves, and the versions a unit reports after a restart. Images are
 * built in memory and written to the same folder that holds the flash files, and their paths go to
 * the capture module. The tests share units and flash contents and must run in this order. The
 * boot loader test, for one, starts from the half-written image that the test before it leaves,
 * and reuses its image file.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { beforeAll, beforeEach, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { bitstream, container, softwareImage } from "./images.ts";
import { simGet, simPlug, simReset, simSet, simUnplug } from "./library.ts";
import { handleOf, restarted } from "./testing.ts";

const folder = process.env.KELVANE_SIM_DIR ?? "";
const flash = (name: string) => join(folder, name);

/**
 * Answers the path, so that a call can stand where an update expects its file.
 */
function write(name: string, image: Buffer): string {
  writeFileSync(flash(name), image);
  return flash(name);
}

const software = softwareImage("0.2.5.17");
const capture496 = bitstream(496, false, [11, 12]);

beforeAll(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

// Some tests slow the writing down or speed it up, so the pace is set anew before each one.
beforeEach(() => simSet("*", "speed", 50));

/** Runs an update to its end; the code it ended with and every progress it showed. */
async function update(handle: number, path: string, kind: number) {
  // The start only says that the update was accepted; how it went comes from the progress alone.
  expect(capture.firmwareUpdateStart(handle, path, kind)).toBe(true);
  const shown: number[] = [];
  for (;;) {
    const answer = capture.firmwareUpdateProgress(handle);
    // The code -13 means that the update is still running. Anything else ends the loop, even no
    // answer at all, which then shows as an undefined code.
    if (answer?.ret !== -13) return { code: answer?.ret, shown };
    shown.push(answer.progress);
    await sleep(2);
  }
}

test("an update fills the flash and counts after a restart", async () => {
  const loop = handleOf("loop");
  // Kind 2 takes a bitstream, kind 1 a software image and kind 0 a container with both.
  const { code, shown } = await update(loop, write("new.bit", capture496), 2);
  expect(code).toBe(0);
  expect(Math.max(...shown)).toBeGreaterThan(50);
  expect(readFileSync(flash("loop.hw")).equals(capture496)).toBe(true);
  // The flash already holds 496, but the unit goes on with what it loaded at its last start.
  expect(capture.versions(loop)?.fpga).toBe(465);
  expect(capture.versions(await restarted("loop"))?.fpga).toBe(496);

  const tap = handleOf("tap");
  const both = container(softwareImage("0.2.5.14"), bitstream(496, true, [12]));
  expect((await update(tap, write("both", both), 0)).code).toBe(0);
  const again = await restarted("tap");
  expect(capture.versions(again)).toMatchObject({ firmware: "0.2.5.14", fpga: 496 });
  expect(capture.fpgaRead(again, 0x0005, 1)?.[0]).toBe(1);
});

// The files are given as functions, so they are written when a test runs and not while the table
// is built.
test.each([
  ["a missing file", () => flash("nothing"), 2, -14],
  ["a bitstream for other models", () => write("cu.bit", bitstream(340, false, [15])), 2, -15],
  ["a damaged image", () => write("bad.img", Buffer.from(software).fill(0, 900, 910)), 1, -15],
  ["an image of the other kind", () => write("sw.img", software), 2, -15],
])("%s is only refused by the progress", async (_, file, kind, code) => {
  const gen = handleOf("gen");
  expect((await update(gen, file(), kind)).code).toBe(code);
  // Nor does it harm when nobody asks for the progress.
  expect(capture.firmwareUpdateStart(gen, file(), kind)).toBe(true);
  // The images were refused before anything reached the flash, so no file for it came into being.
  expect(existsSync(flash("gen.hw"))).toBe(false);
  expect(capture.versions(await restarted("gen"))?.fpga).toBe(496);
});

test("an update can be told how to end, and takes no second one beside it", async () => {
  const gen = handleOf("gen");
  const image = write("new.img", software);
  simSet("gen", "update", "silent");
  expect(capture.firmwareUpdateStart(gen, image, 1)).toBe(true);
  // One update at a time: the second start is refused at once and not through the progress.
  expect(capture.firmwareUpdateStart(gen, image, 1)).toBe(false);
  await sleep(300);
  expect(capture.firmwareUpdateProgress(gen)).toEqual({ ret: -13, progress: 0 });
  capture.familyOf(gen);
  expect(Number(simGet("gen", "violations"))).toBeGreaterThan(0);
  // Ends the silent update, which would otherwise bar the next one.
  simReset("gen");

  // The update ends with -17 at 40 percent. An image of 1000 bytes would leave 400 in the flash.
  simSet("gen", "update", "-17@40");
  expect((await update(gen, image, 1)).code).toBe(-17);
  expect(statSync(flash("gen.sw")).size).toBe(Math.floor(software.length * 0.4));
});

test("a unit without firmware waits in its boot loader until an image is booted", async () => {
  // The update above left it half written.
  simSet("gen", "restart", 350);
  capture.restartDevice(handleOf("gen"));
  await until(() => capture.recoveryPresent() === true);
  expect(capture.recoveryBoot(flash("nothing"))).toBe(-3);
  expect(capture.recoveryBoot(write("old.img", softwareImage("0.2.5.14")))).toBe(0);
  // The image booted above is already on its way, so the same call now answers -4.
  expect(capture.recoveryBoot(flash("old.img"))).toBe(-4);
  await until(() => capture.handleForMacSync(simGet("gen", "mac")) !== null);
  expect(capture.versions(handleOf("gen"))?.firmware).toBe("0.2.5.14");

  // Written from there, it starts by itself again.
  expect((await update(handleOf("gen"), flash("new.img"), 1)).code).toBe(0);
  // The image file comes from the test before; its version differs from the booted one, which
  // shows that the unit started from its flash.
  expect(capture.versions(await restarted("gen"))?.firmware).toBe("0.2.5.17");
});

test("an update dies with its process and leaves what it had written", async () => {
  // Slow enough that the write is still under way when the child is killed after about 900 ms.
  simSet("*", "speed", 5);
  // The update has to belong to another process, so the child loads the library itself. The path
  // goes over in characters of four bytes: each UTF-16 unit is copied to every fourth byte and the
  // rest stays zero, so "A" becomes 41 00 00 00.
  const child = spawn(process.execPath, [
    "--input-type=module",
    "-e",
    `import koffi from "koffi";
     const library = koffi.load(${JSON.stringify(process.env.KELVANE_API_LIBRARY)});
     const start = library.func("int KelvaneAPIFirmwareUpdateStartEx(size_t h, void* file, int kind)");
     const progress = library.func("int KelvaneAPIFirmwareUpdateGetProgress(size_t h, void* out)");
     const path = Buffer.from(${JSON.stringify(write("new.bit", capture496))} + "\\0", "utf16le");
     const wide = Buffer.alloc(path.length * 2);
     for (let i = 0; i < path.length; i += 2) path.copy(wide, i * 2, i, i + 2);
     start(${handleOf("tap")}, wide, 2);
     setInterval(() => progress(${handleOf("tap")}, Buffer.alloc(4)), 10);
     setTimeout(() => console.log("half"), 900);`,
  ]);
  await once(child.stdout, "data");
  // SIGKILL gives the child no chance to finish or tidy up.
  child.kill("SIGKILL");
  await once(child, "exit");
  expect(capture.firmwareUpdateProgress(handleOf("tap"))?.ret).toBe(-4);
  const { size } = statSync(flash("tap.hw"));
  expect(size).toBeGreaterThan(0);
  expect(size).toBeLessThan(capture496.length);
  // Half a bitstream cannot be loaded, and the unit then reports version 0.
  expect(capture.versions(await restarted("tap"))?.fpga).toBe(0);
});

test("a unit that is unplugged during a write keeps what was written until then", async () => {
  simSet("*", "speed", 5);
  const loop = handleOf("loop");
  expect(capture.firmwareUpdateStart(loop, write("new.img", software), 1)).toBe(true);
  // Unplugging must come after some bytes were written but well before the end.
  await until(() => (capture.firmwareUpdateProgress(loop)?.progress ?? 0) > 10);
  simUnplug("loop");
  const { size } = statSync(flash("loop.sw"));
  expect(size).toBeLessThan(software.length);
  // The time goes on, the write does not.
  await sleep(1100);
  simPlug("loop");
  // With half an image the unit comes up in its boot loader, and the size shows that the write did
  // not resume.
  expect([capture.recoveryPresent(), statSync(flash("loop.sw")).size]).toEqual([true, size]);
  // Gives the unit its first state back; the erase test counts on its bitstream 465.
  simReset("loop");
});

test("an erased flash is blank from the next restart on", async () => {
  simSet("*", "speed", 200);
  const loop = handleOf("loop");
  expect(await capture.flashErase(loop, "fpga")).toBe(true);
  expect(statSync(flash("loop.hw")).size).toBe(0);
  // Erasing does not touch what is already loaded, so the old version shows until the restart.
  expect(capture.versions(loop)?.fpga).toBe(465);
  expect(capture.versions(await restarted("loop"))?.fpga).toBe(0);
});
