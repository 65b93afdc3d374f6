/** The Ports page of an SFP unit, whose modules come and go and which does not always obey. */

import { afterAll, expect, it } from "vitest";
import type { DeviceFeatures, SfpModule } from "../../src/core/shared/unitrecords.ts";
import { until } from "../until.ts";
import { closeBrowser, later, openWindow, type TestWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

afterAll(closeBrowser);

const module = (nominalRateMbps: number) =>
  ({ present: nominalRateMbps > 0, nominalRateMbps, serial: "1", raw: "" }) as SfpModule;

/** What the page had done to the unit, in order. */
const done = ({ calls }: TestWindow) =>
  calls.flatMap(({ method, args }) =>
    /^(setSpeed|featuresSet|tunnelSet|\w+Stop)$/.test(method)
      ? `${method} ${method === "featuresSet" ? "" : JSON.stringify(args.slice(1))}`.trim()
      : [],
  );

const speeds = ({ page }: TestWindow) =>
  page.$$eval(".setting select", (lists) => lists.map(({ value }) => value));
const pick = async ({ page }: TestWindow, port: number, rate: string) =>
  (await page.$$(".setting select"))[port]?.select(rate);

async function openPorts(answers: TestWindow["answers"], stored = {}): Promise<TestWindow> {
  let features = { InlineMode: 0, Loopback: 1 } as DeviceFeatures;
  const w = await openWindow({
    query: "page=ports",
    stored,
    answers: {
      featuresGet: () => features,
      featuresSet: (_, wanted) => {
        features = wanted;
        return true;
      },
      setSpeed: () => true,
      ...answers,
    },
  });
  await w.push("onDevices", listing(unit(0)));
  await w.page.waitForSelector(".setting input:enabled");
  return w;
}

it("sets no cage to its module's rate before it knows the cage's own, and then each new module's", async () => {
  const modules = [module(1300), module(0)];
  const w = await openPorts(
    { sfpModule: (_, port) => modules[port] ?? null },
    { [`kv.speed.${unit(0).mac}`]: '["auto","auto"]' },
  );
  await w.page.waitForSelector(".facts");
  await w.push("onSample", reading(0, { speedMode: null, modules: [true, false] }));
  expect(done(w)).toEqual([]);
  await w.push("onSample", reading(0, { modules: [true, false] }));
  await until(() => done(w).length > 0);
  modules[1] = module(1200);
  await w.push("onSample", reading(0, { speedMode: [true, false], modules: [true, true] }));
  await until(() => done(w).length > 1);
  await w.push("onSample", reading(0, { speedMode: [false, true], modules: [true, true] }));
  expect(done(w)).toEqual(["setSpeed [0,true]", "setSpeed [1,true]"]);
  expect(w.complaints).toEqual([]);
  await w.close();
});

it("shows a module that was swapped between two readings, and takes no silence for an empty cage", async () => {
  let seated: SfpModule | null = null;
  const w = await openPorts({ sfpModule: () => seated });
  const told: Parameters<typeof reading>[1] = { speedMode: [false, false], modules: [true, true] };
  const cage = () => w.page.$eval(".page > .row > .card", (card) => card.textContent);
  const waitFor5s = () =>
    w.page.evaluate(
      "performance.now = ((now) => () => now() + 5000)(performance.now.bind(performance))",
    );
  await w.push("onSample", reading(0, told));
  await until(async () => (await cage()).includes("did not answer"));
  for (const rate of [10300, 1300]) {
    seated = module(rate);
    await waitFor5s();
    await w.push("onSample", reading(0, told));
    await until(async () => (await cage()).includes(`${rate} Mbps`));
  }
  await until(() => done(w).includes("setSpeed [0,true]"));
  await w.close();
});

it("goes inline in one write, and leaves nothing sending", async () => {
  const endpoints = `kv.tunnel.${unit(0).mac}`;
  const stored = { [endpoints]: '[{"enabled":true,"ip":"10.0.0.1"},{"vlan":7}]' };
  const w = await openPorts({}, stored);
  await w.push("onSample", reading(0, { speedMode: [true, false] }));
  await w.page.click(".setting.flips");
  await until(() => done(w).at(-1)?.startsWith("tunnelSet [1"));
  await w.push("onSample", reading(0, { speedMode: [true, false] }));
  const calls = done(w);
  expect(calls.slice(calls.indexOf("featuresSet"))).toEqual([
    "featuresSet",
    "phyGenStop [0]",
    "pktgenStop [0]",
    "phyGenStop [1]",
    "pktgenStop [1]",
    'tunnelSet [0,{"enabled":false}]',
    'tunnelSet [1,{"enabled":false}]',
  ]);
  expect(await w.answers.featuresGet?.(0)).toEqual({ InlineMode: 1, Loopback: 0 });
  expect(await w.page.evaluate(`JSON.parse(localStorage.getItem("${endpoints}"))`)).toMatchObject([
    { enabled: false, ip: "10.0.0.1" },
    { enabled: false, vlan: "7" },
  ]);
  await w.close();
});

it("shows no refused change as done, and tells one whose page is left", async () => {
  const w = await openPorts({ setSpeed: () => false, featuresSet: () => false });
  const said = () => w.page.$eval(".actions [role=status]", (line) => line.textContent);
  await w.push("onSample", reading(0));
  await pick(w, 1, "1g");
  await until(async () => /refused/.test((await said()) ?? ""));
  expect(await speeds(w)).toEqual(["auto", "auto"]);
  await w.page.click(".setting.flips");
  await until(() => done(w).length === 2);
  await w.page.waitForSelector(".setting.flips input:checked");

  const taken = later<boolean>();
  w.answers.setSpeed = () => taken.answer;
  await pick(w, 0, "1g");
  await until(() => done(w).length === 3);
  await (await w.page.$(".rail-item::-p-text(Logs)"))?.click();
  taken.give(false);
  await until(async () => {
    await w.push("onSample", reading(0));
    return w.page.$(".rail-item .dot.bad");
  });
  expect(w.complaints).toEqual([]);
  await w.close();
});
