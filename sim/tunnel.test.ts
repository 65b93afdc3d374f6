/*
 * Checks a port's tunnel cut and tunnel endpoint through their setters, getters and registers, and
 * then under ten million generated frames. `cut` is the common setting, which tests pass as it is
 * or copy with other rules. The fleet is shared, and the third test leaves `tap` on an older
 * build, so the last one resets that unit before it starts.
 */
import { beforeAll, expect, test } from "vitest";
import * as capture from "../src/main/capture.ts";
import { until } from "../test/until.ts";
import { simPlug, simReset, simSet } from "./library.ts";
import { handleOf } from "./testing.ts";

beforeAll(async () => {
  simReset();
  simPlug();
  await until(() => capture.deviceIds().length === 5);
});

const cut = {
  enabled: true,
  dropOthers: true,
  innerIsIp: true,
  keepArp: false,
  offset: 38,
  rules: [
    { offset: 12, value: 8 },
    { offset: 23, value: 47 },
  ],
  header: Buffer.from("0102030405060708090a0b0c0800", "hex"),
};

test("the cut of a port lies in its registers", () => {
  const tap = handleOf("tap");
  expect(capture.tunnelCutSet(tap, 1, cut)).toBe(true);
  // The block opens with 07 for the three flags that are true and 0x26 for the offset 38. A pair
  // follows for each rule: 12 with its top bit set is 0x8c, then 8; 23 becomes 0x97, then 47 as
  // 0x2f. Zeros fill the unused pairs, and the 14 bytes of `header` close the 48.
  const block = capture.fpgaRead(tap, 0x01c0, 48)?.toString("hex");
  expect(block).toBe(`07268c08972f${"00".repeat(28)}0102030405060708090a0b0c0800`);
  expect(capture.tunnelCutGet(tap, 1)).toMatchObject({ enabled: true, offset: 38, ruleCount: 2 });
  expect(capture.tunnelCutGet(tap, 0)).toMatchObject({ enabled: false, ruleCount: 0 });

  capture.fpgaWrite(tap, 0x01c0, Uint8Array.of(0));
  expect(capture.tunnelCutGet(tap, 1)).toMatchObject({ enabled: false, dropOthers: false });
  const tooFar = { ...cut, rules: [{ offset: 128, value: 0 }] };
  // An offset of 128 does not fit in the seven bits below a rule's top bit.
  expect(capture.tunnelCutSet(tap, 1, tooFar)).toBe(false);
});

test("an endpoint announces itself at once, and needs an address", () => {
  const tap = handleOf("tap");
  expect(capture.tunnelEndpointSet(tap, 0, true, [10, 0, 0, 5], 100)).toBe(true);
  expect(capture.tunnelEndpointGet(tap, 0)).toMatchObject({
    enabled: true,
    ip: "10.0.0.5",
    vlan: 100,
    announcements: 1,
  });
  // The call itself succeeds without an address; that the endpoint stayed off shows when it is
  // read back.
  expect(capture.tunnelEndpointSet(tap, 0, true, [0, 0, 0, 0], 0)).toBe(true);
  expect(capture.tunnelEndpointGet(tap, 0)).toMatchObject({ enabled: false, announcements: 0 });
});

test("older builds have neither", () => {
  simSet("tap", "fpga", 448);
  const tap = handleOf("tap");
  // null tells that the build lacks the function, unlike the false that a bad rule gets.
  expect(capture.tunnelEndpointSet(tap, 0, true, [10, 0, 0, 5], 0)).toBeNull();
  expect(capture.tunnelCutSet(tap, 0, cut)).toBe(true);
  simSet("tap", "fpga", 447);
  expect(capture.tunnelCutSet(tap, 0, cut)).toBeNull();
});

test("a full wire into an endpoint and its cut is counted at once", async () => {
  simReset("tap");
  const [tap, gen] = [handleOf("tap"), handleOf("gen")];
  await until(() => capture.linkStatus(tap)?.sfp?.every((port) => port.linkUp) ?? false);
  const request = Buffer.from(
    `ffffffffffff02000000000708060001080006040001${"020000000007"}0a000007${"00".repeat(6)}0a000005`,
    "hex",
  );
  const rows = [Buffer.concat([request, Buffer.alloc(18)]), Buffer.alloc(60, 0xaa)];
  capture.tunnelEndpointSet(tap, 0, true, [10, 0, 0, 5], 0);
  capture.tunnelCutSet(tap, 0, { ...cut, rules: [{ offset: 12, value: 0xaa }], keepArp: true });
  capture.fpgaWrite(gen, 0x0120, Uint8Array.of(0x04));
  capture.pktgenLoad(
    gen,
    rows.map((data) => ({ data })),
    true,
  );
  capture.pktgenStart(gen, 1, 10_000_000);
  await until(() => capture.pktgenStatus(gen)?.running === false);
  const begin = performance.now();
  // The counters wrap at 16 bits.
  const half = 5_000_000 % 65_536;
  // The two rows alternate, so 5,000,000 requests reach the endpoint and as many 0xaa frames match
  // the cut's rule. 76 full turns of the counter take off 4,980,736, which leaves 19,264.
  expect(capture.tunnelEndpointGet(tap, 0)).toMatchObject({ requests: half, replies: half });
  expect(capture.tunnelCutGet(tap, 0)).toMatchObject({ cut: half });
  expect(performance.now() - begin).toBeLessThan(300);
});
