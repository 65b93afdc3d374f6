import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { describe, expect, test } from "vitest";
import { simGet, simPlug, simSet, simUnplug } from "../../sim/control.ts";
import { bitstream } from "../../sim/images.ts";
import { folder, host, listed, soon, start, TAP } from "./host.ts";

const HERON_PLUS = 12;

/** An image that the unit takes, in a file. */
function image(version: number): string {
  const path = join(folder, "image.bit");
  writeFileSync(path, bitstream(version, false, [HERON_PLUS]));
  return path;
}

describe("a firmware write", () => {
  test.each([
    ["told to quit", () => host.process.send({ kind: "quit" })],
    ["left alone by its application", () => host.process.disconnect()],
  ])("is ended by a host %s", async (_, leave) => {
    simSet("*", "speed", 3);
    start("tap");
    await listed(TAP);
    const id = host.idOf(TAP);
    expect(await host.cap(id, "fwUpdateStart", image(495), 2)).toBe(true);
    await soon(() => expect(host.devices[0]?.updating).toBe(true));
    const started = performance.now();
    host.process.kill("SIGINT");
    host.process.kill("SIGHUP");
    leave();
    expect(await host.exited()).toBe(0);
    expect(performance.now() - started).toBeGreaterThan(1000);
    expect(simGet("tap", "violations")).toBe("0");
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
    await soon(() => expect(host.devices[0]?.updating).toBe(false));
    expect(await host.cap(id, "fwUpdateProgress")).toEqual({ ret: 0, progress: 100 });
  });
});
