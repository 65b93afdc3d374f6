/** The list and how it would go out, in a report: from the page's own state, whoever has seen it. */

import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { listed } from "../../phrases.ts";
import { type FactsBlock, facts } from "../../report/blocks.ts";
import { isOnSecond } from "./outgoing.ts";
import { profileOf, sharesAtBounds } from "./profile.ts";
import { CAPTURE_DELTAS, type PacketGenState, type Route } from "./records.ts";
import { SHAPE_NAMES, stepName } from "./shapes.ts";

const OUTPUT: Readonly<Record<Route, string>> = { 1: "Port A", 2: "Port B", 4: "per packet" };

export function findings(now: PacketGenState): readonly FactsBlock[] {
  if (now.frames.length === 0) return [];
  const gaps =
    now.gapMode === CAPTURE_DELTAS
      ? t("from the capture, divided by {n}", { n: now.speed.toLocaleString() })
      : t("fixed, {n} words", { n: now.gap });
  const loaded = facts(t("Loaded"), [
    [t("Frames"), now.frames.length],
    [t("Sizes"), sizesOf(now)],
    [t("Output"), t(OUTPUT[now.route])],
    [t("Gaps"), gaps],
    isOnSecond(now)
      ? [t("Frames each second"), now.count || t("The list once")]
      : [t("Frames to send"), now.count || t("loop forever")],
    [t("Running"), t(now.running ? "yes" : "no")],
  ]);
  return now.shaping.mode === "off" ? [loaded] : [loaded, shapeOf(now)];
}

function sizesOf({ frames }: PacketGenState): string {
  const lengths = frames.map(({ data }) => data.length);
  const mean = lengths.reduce((sum, length) => sum + length, 0) / lengths.length;
  const average = t("{n} B on average", { n: Math.round(mean) });
  return listed(`${Math.min(...lengths)} - ${Math.max(...lengths)} B`, average);
}

function shapeOf(now: PacketGenState): FactsBlock {
  const { mode, domain, min, max, step, jitter } = now.shaping;
  const { jitterRunLo: lo, jitterRunHi: hi } = profileOf(now);
  const byLoad = domain === "load";
  const unit = byLoad ? "%" : t("× 8 B");
  const [tightest, widest] = sharesAtBounds(now) ?? [0, 0];
  return facts(t("Traffic shaping"), [
    [t("Shape"), t(SHAPE_NAMES[mode])],
    [t("Domain"), t(byLoad ? "share of the link" : "gap in words")],
    [t("From"), `${min} ${unit}`],
    [t("To"), `${max} ${unit}`],
    [t("Step"), stepName(step)],
    [t("Jitter"), `${jitter} ${t("words")}`],
    [
      t("Jitter run"),
      lo === hi
        ? t("{n} frame(s) per draw", { n: lo })
        : t("{a} to {b} frames per draw", { a: lo, b: hi }),
    ],
    [t("At the tightest"), `${fixed(tightest, 1)} %`],
    [t("At the widest"), `${fixed(widest, 1)} %`],
  ]);
}
