/** Steady traffic of known size: the table, the charts' pixels and the report say what it is. */

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it, vi } from "vitest";
import { useScenario } from "../sim/control.ts";
import { type Manager, startManager } from "./program/manager.ts";
import { until } from "./until.ts";

const LABELS = ["Valid packets", "< 64", "64 - 1518", "> 1518", "Bytes", "Bits", "Bandwidth"];
/** Per second, as counted from the frames that are sent. */
const PORT_A = ["1000000", "0", "1000000", "0", "605000000", "4.8 Gb/s", "50.00000 %"];
const PORT_B = ["100000", "20000", "50000", "30000", "100000000", "800.0 Mb/s", "8.16000 %"];

let manager: Manager;
beforeAll(async () => {
  useScenario("steady");
  manager = await startManager({ args: ["--page=PacketStatistics", "--device=Heron+"] });
  await manager.page.waitForSelector(".packet-stats");
  // By the unit's clock, the first second may come out some 0.1 ms too long.
  await until(async () => (await rates(2))[0] === PORT_A[0]);
});
afterAll(() => manager?.stop());

const plain = (text: string) => text.replace(/(?<=\d)\s(?=\d)/g, "");

async function rates(column: number): Promise<string[]> {
  const lines = await manager.page.$$eval(".counters tbody tr", (rows) =>
    rows.map((row) => [...row.cells].map((cell) => cell.textContent ?? "")),
  );
  return LABELS.map((label) => plain(lines.find(([name]) => name === label)?.[column] ?? ""));
}

/** The linear axis ends at the first step of 1.25 that leaves room above the highest value. */
const topOver = (peak: number) => 1.25 ** Math.ceil(Math.log(peak * 1.15) / Math.log(1.25));

/**
 * The value at which a series' line ends at the right, read off a picture: a PNG's address, or the
 * place of a canvas on the page. Null where there is no ink of its colour.
 */
function inkedValue(picture: string | number, series: number, top: number): Promise<number | null> {
  return manager.page.evaluate(
    async (from, place, most) => {
      const source =
        typeof from === "number"
          ? (document.querySelectorAll("canvas.chart")[from] as HTMLCanvasElement)
          : Object.assign(new Image(), { src: from });
      if (source instanceof Image) await source.decode();
      const [width, height] = [source.width, source.height];
      const copy = Object.assign(document.createElement("canvas"), { width, height });
      const ctx = copy.getContext("2d") as CanvasRenderingContext2D;
      ctx.drawImage(source, 0, 0);
      const [margin, above, below] = [20, 12, 22]; // right of, above and below the plot
      const { data } = ctx.getImageData(width - margin - 3, 0, 1, height);

      const colour = getComputedStyle(document.documentElement)
        .getPropertyValue(`--series-${place}`)
        .trim();
      const wanted = [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16));
      const inked = Array.from({ length: height }, (_, y) => y).filter(
        (y) =>
          (data[4 * y + 3] ?? 0) > 128 &&
          wanted.every((part, at) => Math.abs((data[4 * y + at] ?? 0) - part) < 12),
      );
      if (inked.length === 0) return null;
      const middle = inked.reduce((sum, y) => sum + y + 0.5, 0) / inked.length;
      return most * (1 - (middle - above) / (height - above - below));
    },
    picture,
    series,
    top,
  );
}

/** A line of a chart reads as this value, as far as a pixel tells. */
async function expectLine(picture: string | number, series: number, value: number, top: number) {
  const read = await inkedValue(picture, series, top);
  expect(read, `series ${series}`).not.toBeNull();
  expect(Math.abs((read ?? 0) - value)).toBeLessThan(top / 75);
}

it("shows the same figures in the table, the charts and the report", async () => {
  const { page } = manager;
  expect(await rates(2)).toEqual(PORT_A);
  expect(await rates(4)).toEqual(PORT_B);

  const [inA, inB] = [topOver(1e6), topOver(1e5)];
  const expectCharts = async ([loadA, loadB, sizesA, sizesB]: (string | number)[]) => {
    await expectLine(loadA ?? "", 1, 50, 100);
    await expectLine(loadB ?? "", 1, 8.16, 100);
    await expectLine(sizesA ?? "", 4, 1e6, inA);
    await expectLine(sizesB ?? "", 2, 20_000, inB);
    await expectLine(sizesB ?? "", 4, 50_000, inB);
    await expectLine(sizesB ?? "", 3, 30_000, inB);
  };
  // a chart is a few seconds behind the table
  await vi.waitFor(() => expectCharts([0, 1, 2, 3]), { timeout: 10_000, interval: 200 });

  const file = join(manager.documents, "report.html");
  const outcome = await page.evaluate(`kvReport(false, "html", ${JSON.stringify(file)})`);
  expect(outcome).toEqual({ sections: 1, saved: file });
  const report = readFileSync(file, "utf8");
  const cells = (label: string) => {
    const written = label.replace("<", "&lt;").replace(">", "&gt;");
    const line = report.split("<tr>").find((row) => row.includes(`>${written}</td>`)) ?? "";
    return [...line.matchAll(/<td[^>]*>([^<]*)<\/td>/g)].map((found) => plain(found[1] ?? ""));
  };
  expect(LABELS.map((label) => cells(label)[2])).toEqual(PORT_A);
  expect(LABELS.map((label) => cells(label)[4])).toEqual(PORT_B);
  const pictures = [...report.matchAll(/<img class="r-chart" src="([^"]+)"/g)];
  await expectCharts(pictures.map((found) => found[1] ?? ""));
});

it("goes on showing a port's load while its detector is switched on beside the other one", async () => {
  const { page } = manager;
  await page.evaluate(`{
    globalThis.seconds = [0, 0];
    kelvane.onSample(({ summaries }) => summaries?.forEach((told, p) => (seconds[p] += told.length)));
  }`);
  const loads = new Set<string | undefined>();
  for (const port of [0, 1]) {
    await page.evaluate(`kelvane.microburstEnable(0, ${port}, true)`);
    await until(async () => {
      for (const column of [2, 4]) loads.add((await rates(column)).at(-1));
      return page.evaluate(`seconds[${port}] > 1`);
    });
  }
  expect([...loads]).toEqual([PORT_A.at(-1), PORT_B.at(-1)]);
});
