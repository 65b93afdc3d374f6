/** What the charts draw, read back from their pixels. */

import { afterAll, afterEach, beforeEach, expect, it } from "vitest";
import { closeBrowser, openWindow, type TestWindow } from "./harness.ts";

/**
 * The charts on a clock that stands still. `ink` finds where a colour lies in a column: the mean
 * height of its pixels, in CSS pixels.
 */
const CODE = `
  import { HistoryChart } from "./chart/historychart.ts";
  import { BarChart } from "./chart/barchart.ts";
  import { LinearChart } from "./chart/linearchart.ts";
  import { BandChart } from "./chart/bandchart.ts";
  import { SkyPlot } from "./chart/skyplot.ts";
  import { ageToU, stepU } from "./chart/agechart.ts";
  import { chartCard, themeColors } from "./ui.ts";
  import { chartsOf } from "./report.ts";
  import { createPortCharts } from "./pages/packetstats/charts.ts";
  document.documentElement.dataset.theme = matchMedia("(prefers-color-scheme: dark)").matches ? "dark" : "light";
  const NOW = new Date(2026, 11, 30, 14, 0, 0).getTime() / 1000;
  Date.now = () => (NOW + 3.2) * 1000;
  const BLUE = "#3b82f6", RED = "#d32f2f";
  const place = (title) => {
    const { holder, canvas } = chartCard(title);
    document.getElementById("body").append(holder);
    holder.style.width = "900px";
    return canvas;
  };
  const copy = document.createElement("canvas").getContext("2d", { willReadFrequently: true });
  const read = (image, x, y, h) => {
    [copy.canvas.width, copy.canvas.height] = [1, h];
    copy.drawImage(image, -x, -y);
    return [...copy.getImageData(0, 0, 1, h).data];
  };
  const at = ({ canvas, dpr }, x, y) => read(canvas, Math.round(x * dpr), Math.round(y * dpr), 1);
  const rows = (image, x, h, colour) => {
    const wanted = [1, 3, 5].map((i) => parseInt(colour.slice(i, i + 2), 16));
    const column = read(image, x, 0, h);
    return [...Array(h).keys()].filter((y) =>
      wanted.every((part, i) => Math.abs(column[4 * y + i] - part) < 12) && column[4 * y + 3] > 120);
  };
  const ink = ({ canvas, dpr }, x, colour, from = 0) => {
    const found = rows(canvas, Math.round(x * dpr), canvas.height, colour).map((y) => (y + 0.5) / dpr).filter((y) => y >= from);
    return found.length ? found.reduce((a, b) => a + b) / found.length : null;
  };
  const timeline = (series, options = {}) =>
    new HistoryChart(place("History"), { series: series.map((def, i) => ({ name: "S" + i, color: BLUE, ...def })), ...options });
  Object.assign(globalThis, { HistoryChart, BarChart, LinearChart, BandChart, SkyPlot, ageToU, stepU,
    themeColors, chartsOf, createPortCharts, NOW, BLUE, RED, place, read, rows, at, ink, timeline });`;

/**
 * One window for each test, opened by the hook below. Charts that a test puts on globalThis last
 * until that window closes.
 */
let w: TestWindow;
/**
 * Runs the code inside the page, as the body of an async function, so it may await and has to
 * return its result. The result crosses over by value: numbers, texts and plain objects arrive, a
 * chart does not. T is a promise by the caller and is not checked.
 */
const run = <T>(code: string) => w.page.evaluate(`(async () => { ${code} })()`) as Promise<T>;

beforeEach(async () => {
  // The size is fixed because the tests compare pixels, and the dark theme because the report test
  // needs colours that differ from those on paper.
  w = await openWindow({ code: CODE, width: 980, height: 640, theme: "dark" });
});
afterEach(async () => {
  expect(w.complaints).toEqual([]);
  await w.close();
});
afterAll(closeBrowser);

// The step from NOW - 3 to NOW - 3600 goes back an hour. What was held before it would lie in the
// future, so only the two samples from then on may remain.
it("lets a live chart begin anew when the clock was set back", async () => {
  const held = await run(`
    const chart = new LinearChart(place("Live"));
    for (const t of [NOW - 1, NOW, NOW - 3, NOW - 3600, NOW - 3599]) chart.push(t, 5);
    return chart.data.map(({ t }) => t - NOW);`);
  expect(held).toEqual([-3600, -3599]);
});

it("draws nothing over time that nobody measured, and a sample by itself as a dot", async () => {
  // The ages are counted from the halted clock at NOW + 3.2. Samples 10 s apart are joined, so
  // there is ink at 95 and 85. The 11 s from 80 to 69 and from 69 to 58 are not bridged, so 75 and
  // 63 are empty while 69 is a dot. The x formula spreads the ages from 120 down to 2 over the
  // plot.
  const seen = await run(`
    const chart = new LinearChart(place("Live"), { yMin: 0, yMax: 100 });
    chart.setTheme({ series: [BLUE] });
    const ages = [100, 90, 80, 69, 58, 57, 56, 4, 3, 2, 1];
    for (const age of ages) chart.push(NOW + 3.2 - age, age > 60 ? 80 : 20);
    chart.tick();
    const { left, right } = chart.margin;
    const x = (age) => left + (chart.w - left - right) * (120 - age) / 118;
    return [95, 85, 75, 69, 63, 57, 30, 3].map((age) => ink(chart, x(age), BLUE) !== null);`);
  expect(seen).toEqual([true, true, false, true, false, true, false, true]);
});

// The spike lies 79000 s back, almost 22 hours, where many samples share a pixel. An average would
// flatten it, so the pixels just under 90 have to be blue and those just above must not be.
it("draws a value at its height and its age, a spike of 22 hours ago included", async () => {
  const figures = await run<{ now: number[]; old: number[]; tip: boolean; above: boolean }>(`
    const chart = timeline([{}], { yMax: 100 });
    for (let t = NOW - 80000; t <= NOW + 3; t++) chart.push(t, [t === NOW - 79000 ? 90 : 20]);
    chart.tick();
    const spike = chart.lines[0].find(({ v }) => v === 90);
    const isBlue = ([red, , blue]) => blue > red + 60;
    return {
      now: [ink(chart, chart.xOf(0.5), BLUE), chart.yOf(20)],
      old: [ink(chart, chart.xOf(3.5), BLUE), chart.yOf(20)],
      tip: isBlue(at(chart, chart.xOf(spike.u) - 0.5, chart.yOf(90) + 2)),
      above: isBlue(at(chart, chart.xOf(spike.u) - 0.5, chart.yOf(90) - 4)),
    };`);
  // A precision of 0 allows a difference of less than half a CSS pixel.
  expect(figures.now[0]).toBeCloseTo(figures.now[1] ?? 0, 0);
  expect(figures.old[0]).toBeCloseTo(figures.old[1] ?? 0, 0);
  expect([figures.tip, figures.above]).toEqual([true, false]);
});

// A canvas that measured itself would grow a little with each resize. After 50 rounds it still has
// one canvas pixel for each CSS pixel, and on a screen of double density two, at the same CSS
// size.
it("follows its layout and the screen's pixels, and never its own", async () => {
  const sizes = "[chart.canvas.width / chart.w, chart.canvas.height / chart.h, chart.w, chart.h]";
  const before = await run<number[]>(`
    globalThis.chart = timeline([{}]);
    for (let i = 0; i < 50; i++) { chart.resize(); chart.tick(); }
    return ${sizes};`);
  expect(before.slice(0, 2)).toEqual([1, 1]);
  await w.page.setViewport({ width: 980, height: 640, deviceScaleFactor: 2 });
  expect(await run(`chart.tick(); return ${sizes};`)).toEqual([2, 2, ...before.slice(2)]);
  // a canvas that fills its card must also shrink with it
  for (const height of [400, 250]) {
    // The canvas is made to fill a card of fixed height, first 400 and then 250 pixels. The second
    // round is the hard one, as the canvas's own height could hold the card open. The 1000 waited
    // for is 500 CSS pixels at double density.
    await run(`
      chart.canvas.style.cssText += "width: 500px; height: auto; flex: 1; margin: 0";
      chart.canvas.parentElement.style.cssText = "display: flex; flex-direction: column; padding: 0; border: 0; height: ${height}px";
      chart.canvas.previousElementSibling?.remove();`);
    const fits = `chart.h === ${height} && chart.canvas.width === 1000`;
    await w.page.waitForFunction(fits, { timeout: 5000 });
  }
});

it("breaks at a hole, hides runs of zeros, and stacks what belongs together", async () => {
  // In the first chart the blue line lacks the ages 51 to 59, and the red one is 0 except at age
  // 30, so red may appear only there. In the second, 30 and 70 are piled up to 100: blue fills the
  // plot up to 30% and red the rest, probed at 15% and at 90%.
  const seen = await run<Record<string, unknown>>(`
    const chart = timeline([{}, { color: RED, hideZero: true, front: true }], { yMax: 100 });
    const piled = timeline([{ stack: true }, { color: RED, stack: true }], { yMax: 100 });
    for (let t = NOW - 110; t <= NOW + 3; t++) {
      const age = NOW - t;
      chart.push(t, [age > 50 && age < 60 ? null : 50, age === 30 ? 80 : 0]);
      piled.push(t, [30, 70]);
    }
    chart.tick();
    piled.tick();
    const x = (age) => chart.xOf(ageToU(age));
    const { y, h } = chart.plotRect();
    const mid = (share) => at(piled, piled.xOf(0.4), y + h * (1 - share));
    return {
      hole: ink(chart, x(55), BLUE), beside: ink(chart, x(70), BLUE) !== null,
      zeros: ink(chart, x(80), RED), rise: ink(chart, x(30), RED) !== null,
      lower: mid(0.15)[2] > mid(0.15)[0], upper: mid(0.9)[0] > mid(0.9)[2],
    };`);
  expect(seen).toEqual({
    hole: null,
    beside: true,
    zeros: null,
    rise: true,
    lower: true,
    upper: true,
  });
});

it("tells the shares and the rates of the packets that came, though the line was idle most of the time", async () => {
  // Ten packets come in every tenth second, split 2, 7 and 1, which makes 20, 70 and 10 percent.
  // Counting the idle seconds as shares of 0 would give a tenth of that. The values are read
  // beyond u = 1.1, among the older samples.
  const told = await run<unknown[]>(`
    const { distribution, push } = createPortCharts(0, 0);
    const idle = { valid: 0, invalid: 0, bytes: 0, lt64: 0, mid: 0, gt1518: 0 };
    for (let t = NOW - 600; t <= NOW; t++) {
      const counts = t % 10 === 0 ? { ...idle, valid: 10, lt64: 2, mid: 7, gt1518: 1 } : idle;
      push(t, { counts, seconds: 1, load: 0 });
    }
    distribution.tick();
    const shares = distribution.lines.slice(0, 3).map((line) => line.find(({ u }) => u > 1.1).v);
    return [...shares, ...[0, 1 / 600, 25 / 60, 1234].map((rate) => distribution.format(rate, 9))];`);
  expect(told).toEqual([20, 70, 10, "0 pps", "0.0017 pps", "0.42 pps", "1.23k pps"]);
});

it("fills the area under each unbroken run, and nothing else", async () => {
  // The run before the hole stands at 90 and the one after it at 30. A probe at 70 is filled in
  // the old run, one at 20 is filled in the fresh run but not in the hole, and one at 60 lies
  // above the fresh run and stays empty.
  const filled = await run<Record<string, boolean>>(`
    const chart = timeline([{ area: true }], { yMax: 100 });
    for (let t = NOW - 110; t <= NOW + 3; t++) {
      const age = NOW - t;
      chart.push(t, [age > 40 && age < 60 ? null : age >= 60 ? 90 : 30]);
    }
    chart.tick();
    const isBlue = (age, value) => {
      const [red, , blue] = at(chart, chart.xOf(ageToU(age)), chart.yOf(value));
      return blue > red + 20;
    };
    return { old: isBlue(80, 70), hole: isBlue(50, 20), fresh: isBlue(20, 20), above: isBlue(20, 60) };`);
  expect(filled).toEqual({ old: true, hole: false, fresh: true, above: false });
});

it("chooses a scale that holds the data and the lines it is read against", async () => {
  // Each number is the top of the scale for a peak. A reference line at 50 raises the top for a
  // peak of 10 from 11.64 to 108.42, so that the line is in view. A log scale ends at a power of
  // ten above the peak: 50 gives 100, but 100 gives 1000. A given yMax wins, even over a peak of
  // 500.
  const tops = await run<number[]>(`
    const top = (peak, options) => {
      const chart = timeline([{ hidden: true }], options);
      for (let t = NOW - 5; t < NOW + 3; t++) chart.push(t, [peak]);
      chart.tick();
      return Math.round(chart.top * 100) / 100;
    };
    const [log, ref] = [{ logY: true }, { refs: [{ v: 50, label: "half" }] }];
    return [top(0), top(10), top(80), top(10, ref), top(50, log), top(100, log), top(5, log),
      top(5, { ...log, yMin: 10 }), top(500, { yMax: 100 })];`);
  expect(tops).toEqual([1.25, 11.64, 108.42, 108.42, 100, 1000, 100, 1000, 100]);
});

it("writes the names of close reference lines in the lines' order", async () => {
  // The lines at 12 and 13 almost coincide on a log scale, so their names have to be moved apart
  // by at least 12 pixels without changing places. Replacing fillText catches the height of each
  // text. As y grows downwards, sorting from the largest y lists the names from the bottom up.
  const written = await run<string[]>(`
    const refs = [{ v: 12, label: "twelve" }, { v: 5, label: "five" }, { v: 13, label: "thirteen" }];
    const chart = timeline([{}], { logY: true, refs });
    const heights = new Map();
    chart.ctx.fillText = (text, _, y) => heights.set(text, y);
    chart.tick();
    const apart = (one, other) => Math.abs(heights.get(one) - heights.get(other)) >= 12;
    return refs.map(({ label }) => label).sort((a, b) => heights.get(b) - heights.get(a))
      .concat(String(apart("five", "twelve") && apart("twelve", "thirteen")));`);
  expect(written).toEqual(["five", "twelve", "thirteen", "true"]);
});

it("reads the sample under the pointer, on every linked chart, and gives its mark to a click", async () => {
  // Both charts hold the same samples, and link() has to cope with a null among them. The recorded
  // stretch reaches from 90 to 60 seconds ago, so the age of 75 used for the mark lies inside it.
  await run(`
    const strip = () => [{ from: NOW - 90, to: NOW - 60, s: 1 }];
    globalThis.a = timeline([{}], { strip });
    globalThis.b = timeline([{}], { yLabel: "Port A" });
    HistoryChart.link([a, null, b]);
    for (let t = NOW - 110; t <= NOW + 3; t++) { a.push(t, [10]); b.push(t, [10]); }
    a.setMarks([{ u: ageToU(75), kind: "event", payload: "burst" }]);
    a.tick(); b.tick();
    a.onPick = ({ mark }) => { globalThis.picked = mark.payload; };`);
  const [x = 0, y = 0] = await run<number[]>(`
    const { left, top } = a.canvas.getBoundingClientRect();
    return [left + a.xOf(ageToU(75)), top + 60];`);
  await w.page.mouse.click(x, y);
  // An age of 75 s lies at u = 75 / 120 = 0.625, and the linked chart reports the same sample
  // although the pointer is not over it.
  expect(await run("return [picked, a.hovered.u, b.hovered.u]")).toEqual(["burst", 0.625, 0.625]);
  const height = await run<number>("return a.h");
  // Ten pixels above the lower edge the pointer is on the strip and no longer in the plot, so the
  // sample is let go and the strip speaks instead. Outside the chart both are cleared.
  await w.page.mouse.move(x, y - 60 + height - 10);
  expect(await run("return [a.hovered, a.stripHover.here]")).toEqual([null, "Here: recorded"]);
  await w.page.mouse.move(5, 5);
  expect(await run("return [a.hovered, b.hovered, a.stripHover]")).toEqual([null, null, null]);
});

it("shows a second of lost frames in a day's capture", async () => {
  // One second of a day is far less than a pixel wide, and the longer recorded stretch covers the
  // same place. The loss still has to be at least two columns wide among the nine around its
  // position.
  const yellow = await run<number[]>(`
    const loss = { from: NOW - 40001, to: NOW - 40000, s: 2 };
    const chart = timeline([{}], { strip: () => [loss, { from: NOW - 70000, to: NOW, s: 1 }] });
    chart.tick();
    const x = Math.round(chart.xOf(ageToU(40000)));
    return [...Array(9).keys()].filter((i) => at(chart, x - 4 + i, chart.h - 8)[0] > 200);`);
  expect(yellow.length).toBeGreaterThanOrEqual(2);
});

it("lends itself to a report in the light theme's colours, and is as before", async () => {
  // The chart is set up in dark colours and holds a pointer position, so that there is something
  // to put back. The image has to have the light theme's blue for the line and its grey for the
  // axis. Afterwards the canvas, theme, series, width and both flags have to equal those noted
  // before.
  const report = await run<Record<string, unknown>>(`
    const [dark] = themeColors().series;
    const chart = timeline([{ color: dark }], { yMax: 100 });
    chart.setTheme(themeColors());
    for (let t = NOW - 1000; t <= NOW + 3; t++) chart.push(t, [20]);
    chart.tick();
    chart.point({ x: 400, y: 60 }); // no crosshair on paper
    const before = JSON.stringify([chart.theme, chart.defs, chart.w, chart.bandOnly, chart.absoluteX]);
    const canvas = chart.canvas;
    const blocks = chartsOf("Load", chart);
    const image = new Image();
    image.src = blocks[1].image;
    await image.decode();
    const axis = read(image, 46, 60, 1);
    return {
      titles: blocks.map(({ title }) => title), axis, light: rows(image, 500, 200, BLUE).length > 0, size: [image.width, image.height],
      restored: chart.canvas === canvas && before === JSON.stringify([chart.theme, chart.defs, chart.w, chart.bandOnly, chart.absoluteX]),
    };`);
  expect(report).toEqual({
    titles: ["Load — 10 s samples", "Load — 1 s samples"],
    axis: [0x4b, 0x55, 0x63, 255],
    light: true,
    size: [940, 200],
    restored: true,
  });
});

it("cuts no label of a band, however large its values", async () => {
  // The labels for 5,000,000 are much longer than those for 50, so the margin has to grow with the
  // values. The first two columns of pixels must be empty, as ink there would be a label running
  // over the edge, while the columns up to 60 have to contain some.
  const inked = await run(`
    const band = new BandChart(place("Band"), { yFormat: (v) => v.toFixed(1) + " ppm" });
    const columns = (from, to) => [...Array(to - from).keys()].some((x) =>
      read(band.canvas, from + x, 0, band.canvas.height).some((part) => part > 0));
    return [50, 5_000_000].map((most) => {
      band.setData([{ t: 0, lo: -most, hi: most }]);
      return [columns(0, 2), columns(2, 60)];
    });`);
  expect(inked).toEqual([
    [false, true],
    [false, true],
  ]);
});

it("draws counts, levels, bands and the sky where their values are", async () => {
  // ink() gives the middle of a bar, so its distance from the base is doubled to get the height:
  // 100 and 25 percent. The plan is stepped, so 15 s still reads 20 and 45 s reads 80. In the sky
  // chart, elevation 90 belongs in the centre, where the colour must be the second of the theme's
  // two; the satellite without an elevation must not cover it.
  const seen = await run<Record<string, unknown>>(`
    const bars = new BarChart(place("Bars"), { series: [{ name: "A", color: BLUE }], log: false,
      categories: [{ label: "1" }, { label: "2" }] });
    bars.setData([[100, 25]]);
    const bar = (i) => { // the top of a bar, as a share of the plot
      const { left, right, top, bottom } = bars.margin;
      const x = left + (bars.w - left - right) * (i + 0.5) / 2;
      const tall = 2 * (bars.h - bottom - ink(bars, x, BLUE, top));
      return Math.round(100 * tall / (bars.h - top - bottom));
    };
    const plan = new LinearChart(place("Plan"), { origin: "start", step: true, yFit: [0, 100] });
    plan.setTheme({ series: [BLUE] });
    plan.setPlan([{ t: 0, v: 20 }, { t: 30, v: 80 }], 60);
    const level = (share) => {
      const { left, right, top, bottom } = plan.margin;
      const height = ink(plan, left + (plan.w - left - right) * share, BLUE);
      return Math.round(100 * (plan.h - bottom - height) / (plan.h - top - bottom));
    };
    const band = new BandChart(place("Band"));
    band.setTheme({ series: [BLUE] });
    band.setData([0, 1, 2, 3].map((t) => ({ t, lo: -10, hi: 10 })));
    const inBand = at(band, 400, band.h / 2 - 20), outside = at(band, 400, 14);
    const sky = new SkyPlot(place("Sky"));
    sky.setTheme({ series: [BLUE, RED] });
    sky.setData([{ system: "GLONASS", prn: 7, elev: 90, az: 0, snr: 50, used: true },
      { system: "GPS", prn: 8, elev: null, az: 0, snr: 50, used: true }]);
    const zenith = at(sky, sky.w - (sky.h / 2 - 30) - 30, sky.h / 2);
    return { bars: [bar(0), bar(1)], levels: [level(0.25), level(0.75)], band: inBand[2] > inBand[0] + 50,
      outside: outside[2] > outside[0] + 50, zenith, labels: [...document.querySelectorAll("canvas")].map((c) => c.ariaLabel) };`);
  expect(seen).toEqual({
    bars: [100, 25],
    levels: [20, 80],
    band: true,
    outside: false,
    zenith: [0xd3, 0x2f, 0x2f, 255],
    labels: ["Bars", "Plan", "Band", "Sky"],
  });
});
