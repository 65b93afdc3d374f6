/** The Tunnel page against a service that refuses, is slow, and reports what was before. */

import { afterAll, afterEach, beforeEach, expect, it } from "vitest";
import type {
  EndpointConfig,
  TunnelPortStatus,
  TunnelStatus,
} from "../../src/core/shared/tunnel.ts";
import type { DeviceFeatures } from "../../src/core/shared/unitrecords.ts";
import { closeBrowser, later, openWindow, type TestWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

const heron = unit(0);
const kind = {
  encap: "VXLAN",
  offset: 54,
  inner: "ethernet",
  vlan: 1,
  innerEtype: 0x0800,
} as const;

/**
 * A function, because the tests change ports in place and the two must not share one object.
 */
const idle = (): TunnelPortStatus => ({
  ...{ enabled: false, ip: "", prefix: 24, mac: "02:00:00:00:00:00" },
  ...{ vlanId: 0, vlanAuto: true, learnedVid: 0, announceVid: 0, pick: null },
  ...{ announcements: 0, lastAnnounce: null, replies: 0, lastReply: null, lastRequester: null },
  ...{ echoes: 0, lastEcho: null, encap: null, offset: null, inner: null, innerEtype: 0x0800 },
  ...{ vlan: 0, rules: [], kinds: [], tunnelFrames: 0, lastTunnel: null, otherFrames: 0, bytes: 0 },
  ...{ sources: 0, lastSource: null, sessionId: null, device: null, deviceIcmp: false },
  ...{ lastCut: null, yields: null },
  hw: {
    ...{ able: true, wanted: false, armed: false, cutting: false },
    ...{ cut: 0, dropped: 0, misses: 0 },
  },
});

let w: TestWindow;
let status: TunnelStatus;
/**
 * While this is set, tunnelSet refuses any setting that would enable an endpoint, but still lets
 * one be turned off.
 */
let refusal: string | null;
/** What the service waits for before it answers. */
let ready: Promise<void>;

// Port A has an enabled endpoint in storage, so listing the unit already causes one tunnelSet, and
// each test counts its own calls after that one. The answers read status, refusal and ready when
// they are called, so a test steers the service by assigning to them.
beforeEach(async () => {
  const report = { active: false, watching: false, paused: null, error: null, dropped: 0 };
  status = { ...report, ports: [idle(), idle()] };
  [refusal, ready] = [null, Promise.resolve()];
  w = await openWindow({
    query: "page=tunnel",
    stored: { [`kv.tunnel.${heron.mac}`]: '[{"enabled":true,"ip":"10.0.0.5"}]' },
    answers: {
      featuresGet: () => ({ InlineMode: 0 }) as DeviceFeatures,
      tunnelGet: () => status,
      async tunnelSet(_, port, config) {
        await ready;
        if (refusal && config.enabled) return { error: refusal };
        // The status is changed in place, and a field left out of the setting keeps its value. A
        // test that needs an earlier state must clone it first.
        const set = status.ports[port ? 1 : 0];
        set.enabled = config.enabled ?? set.enabled;
        set.hw.wanted = config.hw ?? set.hw.wanted;
        return status;
      },
    },
  });
  await w.push("onDevices", listing(heron));
  await w.answered();
});
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

const control = (label: string) => `.tunnel [aria-label="${label}"]`;
/**
 * All the clicks happen inside one call into the page, with no round trip between them, so they
 * come faster than the service can answer.
 */
const flip = (label: string, times: number) =>
  w.page.$eval(
    control(label),
    (input, count) => {
      for (let click = 0; click < count; click++) (input as HTMLInputElement).click();
    },
    times,
  );
const isOn = (label: string) =>
  w.page.$eval(control(label), (input) => (input as HTMLInputElement).checked);
/**
 * The unit's number is dropped, leaving pairs of port and setting in the order sent.
 */
const sets = () =>
  w.calls
    .filter(({ method }) => method === "tunnelSet")
    .map(({ args: [, port, config] }) => [port, config] as [number, EndpointConfig]);

it("hands the stored endpoint to the service, and a refused one is off everywhere", async () => {
  const stored = {
    enabled: true,
    ip: "10.0.0.5",
    vlan: "",
    hw: false,
    pick: "auto",
    lastCut: null,
  };
  expect(sets()).toEqual([[0, { ...stored, again: true }]]);
  refusal = "VLAN must be 1 to 4094";
  // The page does not stop 5000 itself; it goes to the service, which refuses it. Tab leaves the
  // field, which is what enters the value.
  await w.page.type(control("VLAN"), "5000");
  await w.page.keyboard.press("Tab");
  await w.answered();
  await w.page.waitForSelector("::-p-text(PORT A: VLAN must be 1 to 4094)");
  expect(status.ports[0].enabled).toBe(false);
  // After the refusal the page sends the port's end as well, so the service does not go on with
  // the earlier endpoint. The refused VLAN stays in storage with the endpoint off, where it can
  // still be corrected.
  expect(sets().at(-1)).toEqual([0, { enabled: false }]);
  expect(await isOn("Endpoint")).toBe(false);
  const kept = await w.page.evaluate(`localStorage.getItem("kv.tunnel.${heron.mac}")`);
  expect(JSON.parse(String(kept))[0]).toMatchObject({ enabled: false, vlan: "5000" });
});

it("sends what several clicks come to, which no older reading undoes", async () => {
  const first = later<void>();
  ready = first.answer;
  // The clone keeps De-tunnel as not wanted. The live object would take on the new value once the
  // service answers and would no longer be an older reading.
  const before = structuredClone(status);
  await flip("De-tunnel", 5);
  await w.push("onSample", reading(0, { tunnel: before }));
  expect(await isOn("De-tunnel")).toBe(true);
  first.give();
  await w.answered();
  // The first false is the stored endpoint. Five clicks from off end at on: the first click is
  // sent at once and held, and the other four come to a single last setting.
  expect(sets().map(([, { hw }]) => hw)).toEqual([false, true, true]);
  expect(status.ports[0].hw.wanted).toBe(true);
});

it("says what De-tunnel waits for on a port that is no endpoint yet", async () => {
  const portB = ".tunnel .card:nth-child(2)";
  await w.page.$eval(`${portB} [aria-label="De-tunnel"]`, (input) =>
    (input as HTMLElement).click(),
  );
  await w.page.waitForSelector(`${portB} ::-p-text(applied when the endpoint is on)`);
  expect(sets()).toHaveLength(1); // the stored one of port A
});

it("offers the tunnels that arrive by their VLAN and number", async () => {
  // The key joins encap, offset, inner, vlan and innerEtype, where 0x0800 is 2048 in decimal. The
  // rare one has the same vid, but with vlan at 0 its label must name no VLAN.
  const seen = { ...kind, key: "VXLAN|54|ethernet|1|2048", vid: 100, frames: 1200 };
  const rare = { ...seen, key: "VXLAN|50|ethernet|0|2048", offset: 50, vlan: 0, frames: 1 };
  status.ports[0] = { ...status.ports[0], ...kind, kinds: [seen, rare] };
  await w.push("onSample", reading(0, { tunnel: status }));
  const offered = await w.page.$$eval(`${control("Tunnel")} option`, (options) =>
    options.map(({ textContent }) => textContent),
  );
  expect(offered.slice(0, 4)).toEqual([
    "Auto — the first one seen",
    "VXLAN, VLAN 100, inner frame at 54 B — 1,200 frames",
    "VXLAN, inner frame at 50 B — 1 frame",
    "ERSPAN type I",
  ]);
  await w.page.waitForSelector(".tunnel .chip.ok::-p-text(VXLAN)");
});

it("knows of an endpoint's end, and of joined ports, while another page is shown", async () => {
  const dot = "//nav//button[contains(., 'Tunnel')]//*[contains(@class, 'dot busy')]";
  const isBusy = () => w.page.$(`::-p-xpath(${dot})`).then((found) => found !== null);
  await w.page.click("nav button::-p-text(Capture)");
  // A copy is pushed because the same status is changed right after, and the two readings must
  // differ.
  await w.push("onSample", reading(0, { tunnel: structuredClone(status) }));
  expect(await isBusy()).toBe(true);
  status.ports[0].enabled = false;
  await w.push("onSample", reading(0, { tunnel: structuredClone(status) }));
  expect(await isBusy()).toBe(false);

  await w.push("onSample", reading(0, { inline: true, tunnel: status }));
  await w.answered();
  // Joined ports make the page send the endpoint off by itself, with its address kept. The reading
  // without a tunnel that follows must not set it again, so the count stays at two.
  expect(sets()[1]).toMatchObject([0, { enabled: false, ip: "10.0.0.5" }]);
  await w.push("onSample", reading(0, { tunnel: null }));
  await w.page.click("nav button::-p-text(Tunnel)");
  expect(await isOn("Endpoint")).toBe(false);
  const stored = await w.page.evaluate(`localStorage.getItem("kv.tunnel.${heron.mac}")`);
  expect(JSON.parse(String(stored))[0]).toMatchObject({ enabled: false, ip: "10.0.0.5" });
  expect(sets()).toHaveLength(2);
});

it("sets the endpoints again when a new device host knows of none, but none behind its refusal", async () => {
  await w.push("onSample", reading(0, { tunnel: null }));
  await w.answered();
  expect(sets()).toHaveLength(2);
  expect(sets()[1]).toEqual(sets()[0]);

  /** A reading of before the click comes while the service is still at it. */
  const flipSlowly = async (label: string) => {
    // The order matters: the service is made slow before the click, the reading without a tunnel
    // arrives while the setting is held, and only then is the answer given.
    const slow = later<void>();
    ready = slow.answer;
    await flip(label, 1);
    await w.push("onSample", reading(0, { tunnel: null }));
    slow.give();
    await w.answered();
  };
  await flipSlowly("De-tunnel"); // it may be the host before that has taken it
  // In order, these are the stored endpoint, its repeat for the new host, the click itself, and
  // one more repeat because a reading without a tunnel came during the click.
  expect(sets().map(([, { again }]) => again)).toEqual([true, true, false, true]);
  await flip("Endpoint", 1);
  await w.answered();
  // The endpoint was just turned off, so this flip asks for it on and is refused. The reading that
  // arrives meanwhile must not take the message away.
  refusal = "not an IPv4 address";
  await flipSlowly("Endpoint");
  await w.page.waitForSelector("::-p-text(PORT A: not an IPv4 address)", { visible: true });
});
