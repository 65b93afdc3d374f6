/** The Device page, whose updates outlive it: the unit restarts and comes back with new pages. */

import { setTimeout as sleep } from "node:timers/promises";
import { afterAll, expect, it } from "vitest";
import { closeBrowser, openWindow } from "./harness.ts";
import { listing, reading, unit } from "./units.ts";

afterAll(closeBrowser);

it("asks before it ends a capture, and tells how an update ended wherever the unit is by then", async () => {
  const w = await openWindow({
    query: "page=device",
    answers: {
      fwBundledList: () => [{ path: "/a.bit", version: "0496" }] as never,
      captureStop: () => true,
      deviceIdentity: () => ({ ident: 7, record: null }) as never,
      fwStart: () => true,
      fwProgress: () => ({ ret: 0, progress: 100 }),
      restartDevice: () => true,
      deviceTypeRecordSet: () => false,
    },
  });
  const UPDATE = ".identity .action button:not([hidden])";
  const asked = () =>
    w.calls.flatMap(({ method }) => (/^(captureStop|fwStart)$/.test(method) ? method : []));
  await w.push("onDevices", listing(unit(0)));
  await w.push("onSample", reading(0, { capture: { running: true } as never }));
  await (await w.page.waitForSelector(UPDATE))?.click();
  await (await w.page.waitForSelector(".dialog-buttons button"))?.click(); // Cancel
  expect(asked()).toEqual([]);
  await w.page.click(UPDATE);
  await (await w.page.waitForSelector(".dialog-buttons .danger"))?.click();
  await w.page.waitForFunction("/restarting/.test(document.body.textContent)");
  expect(asked()).toEqual(["captureStop", "fwStart"]);

  await w.push("onDevices", listing());
  await sleep(700);
  const back = { mac: unit(0).mac };
  await w.push("onDevices", listing(unit(5, back)));
  await w.page.waitForFunction(
    "/its model type could not be stored/.test(document.querySelector('.identity').textContent)",
  );
  w.answers.fwProgress = () => ({ ret: -4, progress: 0 });
  await w.page.click(UPDATE);
  await w.push("onDevices", listing());
  await w.page.waitForSelector("dialog");
  expect(await w.page.$eval("dialog", (dialog) => dialog.textContent)).toContain(
    `${back.mac}: the device went away`,
  );
  expect(w.complaints).toEqual([]);
  await w.close();
});
