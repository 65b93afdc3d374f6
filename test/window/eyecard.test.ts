/** What a port's card says of a measured eye. */

import { afterAll, expect, it } from "vitest";
import { closeBrowser, openWindow } from "./harness.ts";

/** An eye of ellipses, and the looks of a deep scan at one with 20 ps and 2 ps rms of jitter. */
const CODE = `
  import { analyse } from "./pages/linkscope/analysis.ts";
  import { createCard } from "./pages/linkscope/card.ts";
  import { clearDeep, finishJitter, restoreJitter } from "./pages/linkscope/deepresult.ts";
  import { showInterpretation, toggleBaseline } from "./pages/linkscope/interpret.ts";
  import { qOfBer } from "./pages/linkscope/jitterfit.ts";
  import { scopeOf } from "./pages/linkscope/state.ts";
  import { chartOf } from "./report.ts";
  document.documentElement.dataset.theme = "dark";
  const unit = { id: 1, mac: "02:00:00:00:00:01", fpga: 496 };
  const scope = scopeOf({ deviceId: () => unit.id, device: () => unit });
  const port = scope.ports[0];
  const card = createCard(scope, port, {});
  document.getElementById("body").append(card.card);
  const pts = Array.from({ length: 65 * 49 }, (_, i) => {
    const away = Math.hypot((i % 65 - 32) / 18, (Math.floor(i / 65) - 24) / 10);
    return away <= 1 ? { err: 0, smp: 65535 } : { err: 65535, smp: 2000 };
  });
  port.lastEye = { cols: 65, rows: 49, ps: 0, pts };
  port.last = analyse(port.lastEye);
  const looks = (dj) => [1e-7, 1e-8, 1e-9, 1e-10].map((floor) => {
    const open = Math.max(0, 1 - (dj + 4 * qOfBer(floor)) / 96.97);
    return { ax: "h", floor, open, left: -open / 2, right: open / 2, sl: 0.01, sr: 0.01, cmp: 0 };
  });
  const colourAt = async (image, x, y) => {
    const picture = new Image();
    picture.src = image;
    await picture.decode();
    const ctx = new OffscreenCanvas(picture.width, picture.height).getContext("2d");
    ctx.drawImage(picture, 0, 0);
    return [...ctx.getImageData(x * picture.width, y * picture.height, 1, 1).data];
  };
  const shown = () => ({
    verdict: card.verdictChip.textContent,
    dj: card.mDJ.textContent,
    drawn: !card.quality.canvas.hidden && !card.bathtub.canvas.hidden,
    sentence: card.jitterEl.textContent,
    reference: card.baseLine.textContent,
  });
  Object.assign(globalThis, { analyse, card, port, looks, shown, colourAt, clearDeep, finishJitter,
    restoreJitter, showInterpretation, toggleBaseline, chartOf });`;

afterAll(closeBrowser);

/**
 * The texts that `shown()` reads back from the card inside the page. `drawn` is true only when
 * neither the quality canvas nor the bathtub canvas is hidden.
 */
interface Shown {
  readonly verdict: string;
  readonly dj: string;
  readonly drawn: boolean;
  readonly sentence: string;
  readonly reference: string;
}

it("lets a deep scan have the last word, until the next scan", async () => {
  const w = await openWindow({ code: CODE });
  // The code travels as text and runs in the page, so it sees the names that CODE put on
  // `globalThis` and nothing of this test's own scope. The async wrapper is what lets it use
  // `await` and `return`.
  const run = <T>(code: string) => w.page.evaluate(`(async () => { ${code} })()`) as Promise<T>;
  const now = (code: string) => run<Shown>(`${code}; return shown();`);

  const quick = await now("showInterpretation(port, card)");
  expect(quick).toMatchObject({ verdict: "Excellent", dj: "—", drawn: false, sentence: "" });
  // At 90 ps the opening is 1 - (90 + 4 · Q) / 96.97, which falls below zero once Q passes 1.75.
  // `looks` therefore clamps all four floors to 0, and a scan without an opening must leave the
  // quick verdict standing.
  const closed = await now("finishJitter(port, card, looks(90))");
  expect(closed).toMatchObject({ verdict: "Excellent", drawn: false });
  expect(closed.sentence).toContain("not enough clean points");

  // At 1e-12 Q is about 7.03, so 45 + 4 · 7.03 gives 73 ps, and 73 / 96.97 is 75 % of a bit. The
  // looks end at 1e-10, so that figure is extrapolated. The reference is taken from the result on
  // show, hence its zero differences.
  const deep = await now("finishJitter(port, card, looks(45)); toggleBaseline(port, card)");
  expect(deep).toMatchObject({ verdict: "Marginal", dj: "45 ps", drawn: true });
  expect(deep.sentence).toBe("Measured down to 1.0e-10 · 73 ps of jitter at 1e-12, 75 % of a bit");
  expect(deep.reference).toContain("H +0 pts, V +0 pts · DJ +0 ps");

  // The measured eye in `port.last` outlives `clearDeep`, so the card can fall back to the quick
  // verdict without a new scan.
  const next = await now("clearDeep(port, card); showInterpretation(port, card)");
  expect(next).toMatchObject({ verdict: "Excellent", dj: "—", drawn: false, sentence: "" });
  const back = await now("restoreJitter(port, card)");
  expect(back.sentence).toMatch(/^Measured down to 1.0e-10 .* · \d+\/\d+\/\d+$/);
  // The points are the same as before and `at` is set ahead of the clock, so it is the eye's time,
  // not its shape, that must keep the stored result away.
  const other = await now(`
    clearDeep(port, card);
    port.last = { ...analyse(port.lastEye), at: Date.now() + 1 };
    restoreJitter(port, card)`);
  expect(other).toMatchObject({ sentence: "" }); // the next eye may be another cable's
  expect(w.complaints).toEqual([]);
  await w.close();
});

it("draws an eye that is black where it is open, and in light colours on paper", async () => {
  const w = await openWindow({ code: CODE });
  const run = <T>(code: string) => w.page.evaluate(`(async () => { ${code} })()`) as Promise<T>;
  // Positions are shares of the picture's size. The second one lies near column 6 and row 9 of the
  // grid, about 2.1 times the ellipse's radius from the centre, where all is errors.
  const eye = await run(`
    card.eye.show(port.lastEye);
    const image = card.eye.canvas.toDataURL();
    return [await colourAt(image, 0.5, 0.5), await colourAt(image, 0.1, 0.2)];`);
  expect(eye).toEqual([
    [0, 0, 0, 255],
    [144, 12, 0, 255],
  ]);
  // the needle is written in the text's colour
  const needle = await run<number[]>(`
    finishJitter(port, card, looks(45));
    const { image } = chartOf("", card.quality, 66, 620);
    return colourAt(image, (4 + 612 * port.qual.pe / 100) / 620, 0.55);`);
  // The slice leaves out alpha, which is 255 on an opaque picture. The needle stands 4 px in from
  // the left plus its share of 612 px: a `pe` of 50 would put it at 310 of 620. The page itself is
  // in the dark theme, so dark text here shows that the chart has colours of its own.
  expect(Math.max(...needle.slice(0, 3))).toBeLessThan(80);
  await w.close();
});
