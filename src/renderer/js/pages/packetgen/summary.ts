/** What the generator will put on the wire, in a line. */

import { wordSeconds } from "../../../../core/shared/pacing.ts";
import { fmtBps, fmtPps } from "../../genplan/formats.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { withAside } from "../../phrases.ts";
import { el } from "../../ui.ts";
import type { PacketGen } from "./parts.ts";
import { type Prediction, predict, type Range } from "./prediction.ts";
import type { PacketGenState } from "./records.ts";
import { changed } from "./state.ts";

const SECONDS_TIP =
  "The quietest and the busiest second of the plan. With steps shorter than a second, a 0 % step shares its second with the steps around it: the low end is that second's average.";

/** One value, where both ends are nearly the same. */
function range([least, most]: Range, format: (value: number) => string): string {
  return Math.abs(most - least) < 0.005 * Math.max(most, 1)
    ? format(most)
    : `${format(least)} – ${format(most)}`;
}

function fmtGap(words: number): string {
  if (words === Number.POSITIVE_INFINITY) return t("pause (0 %)");
  const us = wordSeconds(words) * 1e6;
  const time =
    us >= 1000
      ? `${fixed(us / 1000, 2)} ms`
      : us >= 1
        ? `${fixed(us, 2)} µs`
        : `${fixed(us * 1000)} ns`;
  return withAside(`${words.toLocaleString()} ${t(words === 1 ? "word" : "words")}`, time);
}

const fmtShare = (share: number) => `${fixed(share, share >= 10 || share === 0 ? 0 : 1)} %`;

export function createSummary({ state }: Pick<PacketGen, "state">): HTMLElement {
  const root = el("div", { class: "on-wire" });
  state.onChange((now, drawn) => {
    const seen = ["speedCur", "linkUp", "fpga", "ppsShown"] as const;
    if (!changed(now, drawn, "frames", "shaping", "gap", "route", "pps", "count", ...seen)) return;
    const hint = t("Load frames to see what the generator will put on the wire");
    const ports = predict(now).map((prediction) => factsOf(prediction, now));
    root.replaceChildren(...(now.frames.length > 0 ? ports : [hint]));
  });
  return root;
}

function factsOf({ port, lineBps, share, fps, gap }: Prediction, now: PacketGenState): HTMLElement {
  const speed = portSpeedText(lineBps);
  const down = now.linkUp[port] === false;
  const bps = range([(share[0] / 100) * lineBps, (share[1] / 100) * lineBps], fmtBps);
  return el(
    "span",
    { class: "on-wire-port" },
    el("b", null, `${t("Port")} ${port === 0 ? "A" : "B"}`),
    el("span", null, t(down ? "no link - counted at {speed}" : "at {speed}", { speed })),
    el(
      "span",
      { title: SECONDS_TIP },
      `${withAside(bps, range(share, fmtShare))} ${t("per second")}`,
    ),
    el("span", null, range(fps, fmtPps)),
    gap && el("span", null, `${t("gap")} ${range(gap, fmtGap)}`),
  );
}

const portSpeedText = (lineBps: number) => (lineBps >= 1e10 ? "10 Gb/s" : "1 Gb/s");
