/*
 * Drives a device host through firmware writes and checks what becomes of the unit, the host and
 * other programs when something happens in the middle. The tests set the simulator's pace, start
 * the host, wait until the unit is listed and begin a write with fwUpdateStart. From there they
 * watch two sides: what the host lists and reads, and what the simulated unit counts as violations
 * or holds in its flash. A write runs on by itself once accepted, so each test first waits for a
 * sign of it before it interferes.
 */
import { existsSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { simFail, simGet, simPlug, simSet, simUnplug } from "../../sim/control.ts";
import { bitstream } from "../../sim/images.ts";
import type { HostProcess } from "../hostprocess.ts";
import {
  folder,
  host,
  LOOP,
  listed,
  soon,
  start,
  startAnother,
  startStranger,
  TAP,
} from "./host.ts";

const HERON_PLUS = 12;

/** An image that the unit takes, in a file. */
function image(version: number): string {
  // The name is the same for each call, so a later image replaces the earlier one.
  const path = join(folder, "image.bit");
  writeFileSync(path, bitstream(version, false, [HERON_PLUS]));
  return path;
}

/**
 * From here the unit's progress question fails. A host that took such a failure for the end of the
 * write would leave or unlock too soon.
 */
const refuseQuestions = () => simFail("tap", "FirmwareUpdateGetProgress", -1, 4);

describe("a firmware write", () => {
  // The first case sends a message, the second closes the channel to the host. Either way the host
  // has to finish the write before it goes.
  test.each([
    ["told to quit", () => host.process.send({ kind: "quit" })],
    ["left alone by its application", () => host.process.disconnect()],
  ])("is ended by a host %s", async (_, leave) => {
    simSet("*", "speed", 3);
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    expect(await host.cap(id, "fwUpdateStart", image(495), 2)).toBe(true);
    // Without this wait the signals could reach the host before the write has begun, and the test
    // would show nothing.
    await soon(() => expect(host.devices[0]?.updating).toBe(true));
    refuseQuestions();
    const started = performance.now();
    // Neither signal may end the host by itself. Exit code 0 and more than a second of further
    // life show that it left in its own time.
    host.process.kill("SIGINT");
    host.process.kill("SIGHUP");
    leave();
    expect(await host.exited()).toBe(0);
    expect(performance.now() - started).toBeGreaterThan(1000);
    expect(simGet("tap", "violations")).toBe("0");
    // The unit reads its new version, 495, after it was unplugged and plugged in again.
    simUnplug("tap");
    simPlug("tap");
    expect(simGet("tap", "fpga")).toBe("495");
  });

  test("that nobody follows any more unlocks the unit, and its end is kept", async () => {
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    await host.cap(id, "fwUpdateStart", image(495), 2);
    await soon(() => expect(host.lastReading(id)?.updating).toBe(true));
    // No progress is asked for while the write runs. The host has to notice the end by itself, and
    // the question after it still gets the final answer.
    await soon(() => expect(host.devices[0]?.updating).toBe(false));
    expect(await host.cap(id, "fwUpdateProgress")).toEqual({ ret: 0, progress: 100 });
  });

  test("has every program leave the unit alone, one that starts in its middle too", async () => {
    simSet("*", "speed", 2);
    simSet("*", "latency", 13);
    start("tap", "loop");
    await listed(TAP, LOOP);
    const id = host.idOf(TAP);
    const writer = startAnother();
    await soon(() => expect(writer.devices).toHaveLength(2));
    expect(await writer.cap(id, "fwUpdateStart", image(495), 2)).toBe(true);
    // This program first meets the unit while it is locked, so it has no earlier knowledge of it
    // to fall back on.
    const late = startAnother();
    const unitOf = ({ devices }: HostProcess) => devices.find((device) => device.id === id);
    for (const each of [writer, host, late]) {
      await soon(() => expect(unitOf(each)).toMatchObject({ updating: true }));
      await soon(() => expect(each.lastReading(id)).toMatchObject({ updating: true }));
      const restart = each.call({ kind: "dev", id, method: "restart" });
      await expect(restart).rejects.toThrow("is being written");
      expect(await each.cap(id, "start", { directory: folder })).toMatchObject({
        error: expect.stringContaining("is being written"),
      });
      // The lock holds for one unit alone: the loop still answers in each program.
      expect(await each.cap(each.idOf(LOOP), "featuresGet")).not.toBeNull();
    }
    // The address is null because the unit could not be asked for it. It is filled in once the
    // write is over.
    expect(unitOf(late)).toMatchObject({ name: "Kelvane", mac: null });
    const progress = () => writer.cap(id, "fwUpdateProgress");
    await soon(async () => expect(await progress()).toMatchObject({ ret: 0 }));
    await soon(() => expect(unitOf(late)).toMatchObject({ updating: false, mac: TAP }));
    expect(simGet("tap", "violations")).toBe("0");
    // Nothing is concluded from what the unit was not asked.
    expect(host.readings.filter(({ error }) => error)).toEqual([]);
    expect(await host.events(id)).toEqual([]);
    simSet("tap", "restart", "same");
    // The writer restarts the unit, and the new version has to show in the list of another
    // program.
    expect(await writer.call({ kind: "dev", id, method: "restart" })).toBe(true);
    await soon(() => expect(unitOf(host)).toMatchObject({ fpga: 495 }));
  });

  test("by a program that takes no lock is found out", async () => {
    simSet("*", "speed", 2);
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    const writer = startStranger();
    await soon(() => expect(writer.devices).toHaveLength(1));
    expect(await writer.cap(id, "fwUpdateStart", image(495), 2)).toBe(true);
    // With no lock to go by, the host has to conclude from the unit itself that somebody else is
    // writing.
    await soon(() => expect(host.devices[0]).toMatchObject({ updatedElsewhere: true }));
    // The count is taken only after the discovery, since questions asked before it may have
    // disturbed the write already. From here on it must not rise.
    const reached = simGet("tap", "violations");
    refuseQuestions();
    const restart = host.call({ kind: "dev", id, method: "restart" });
    await expect(restart).rejects.toThrow("is being written");
    await soon(() => expect(host.devices[0]).toMatchObject({ updating: false }));
    expect(simGet("tap", "violations")).toBe(reached);
  });

  test("that its host did not survive is told of by the next, which stores the type after it", async () => {
    const TYPE_RECORD = "ee.7c";
    // The record is overwritten before the host starts, so the value found at the end must have
    // been stored during the test.
    simSet("tap", TYPE_RECORD, "ffffffff");
    simSet("*", "speed", 3);
    start("tap");
    await listed(TAP);
    const ident = simGet("tap", "ident");
    const write = () => host.cap(host.idOf(TAP), "fwUpdateStart", image(495), 2);
    const restartHost = async () => {
      // SIGKILL can't be caught, so the host gets no chance to tidy up or to write anything down.
      host.process.kill("SIGKILL");
      await host.exited();
      start();
      await listed(TAP);
    };
    // The file is named after the address without its colons: 00:00:5e:00:53:20 would give
    // firmware-00005e005320.json.
    const note = join(folder, ".local/share/kelvane", `firmware-${TAP.replaceAll(":", "")}.json`);
    const progress = () => host.cap(host.idOf(TAP), "fwUpdateProgress");
    // the first is refused for its file, the second breaks off
    for (const [ret, isTouched] of [
      [-15, false],
      [-1, true],
    ]) {
      simSet("tap", "update", `${ret}@5`);
      expect(await write()).toBe(true);
      // The note is there as soon as the write is accepted. The refusal with -15 removes it, while
      // the break with -1 leaves it, as the flash was touched by then.
      expect(existsSync(note)).toBe(true);
      await soon(async () => expect(await progress()).toMatchObject({ ret }));
      expect(existsSync(note)).toBe(isTouched);
    }

    expect(await write()).toBe(true);
    await restartHost();
    // This host never saw the write, so it can know of it only from what outlived the old one. As
    // no end was recorded, the image counts as not whole.
    expect(host.devices).toEqual([
      expect.objectContaining({ written: { flash: "fpga", whole: false } }),
    ]);

    expect(await write()).toBe(true);
    const whole = expect.objectContaining({
      updating: false,
      written: { flash: "fpga", whole: true },
    });
    await soon(() => expect(host.devices).toEqual([whole]));
    await restartHost();
    expect(host.devices).toEqual([whole]);

    simUnplug("tap");
    // The empty list is awaited first, so that the host has seen the unit go before it comes back.
    await listed();
    simPlug("tap");
    await soon(() =>
      expect(host.devices).toEqual([expect.objectContaining({ fpga: 495, written: null })]),
    );
    // The stored type is the last two characters of the ident: "120c" would give "0c".
    await soon(() => expect(simGet("tap", TYPE_RECORD)).toBe(ident.slice(-2)));
    await soon(() => expect(existsSync(note)).toBe(false));
  });
});
