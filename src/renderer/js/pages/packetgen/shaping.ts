/** The TRAFFIC SHAPING card: how the load changes while the list is sent, and what comes out. */

import { isPause } from "../../../../core/shared/pacing.ts";
import { createGenPlan } from "../../genplan.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { notGenerator } from "../../opts.ts";
import { readStored, writeStored } from "../../storage.ts";
import {
  cardTitle,
  el,
  foldableCard,
  help,
  labelled,
  type Option,
  select,
  setOptions,
  setText,
} from "../../ui.ts";
import { outgoing, planPort } from "./outgoing.ts";
import type { PacketGen, ShapingCard } from "./parts.ts";
import { hasRuns, profileOf, sharesAtBounds } from "./profile.ts";
import { createProfileSender } from "./profilesender.ts";
import { CAPTURE_DELTAS, type PacketGenState } from "./records.ts";
import {
  BOUNDS,
  type Limits,
  MAX_JITTER,
  MAX_RUN,
  reshaped,
  SHAPE_NAMES,
  type ShapingTexts,
  STEPS,
  stepName,
} from "./shapes.ts";
import { changed } from "./state.ts";

const FOLDED_KEY = "kv.pg.shapingFolded";

const HELP =
  'What the device does with the gap while it sends. Off leaves the inter-frame gap above in charge and every frame is spaced alike. A shape walks between two bounds - in load, which are shares of the link the device converts into gaps itself, or in gap, which are the eight-byte words the engine counts. Jitter spreads every single gap on top of that, and the swing is what happens between two steps of the shape: "even" alternates the two whole words either side of the target so the mean load is exact rather than rounded to the engine grid. The plan underneath draws what comes out: where the gaps land, and what share of the link that adds up to.';
const SHAPE_TIP = `Off: no profile - the gap above is in charge.
Flat: the first bound, held.
Random: a new value drawn between the two bounds at every step.
Sweep: from the first bound to the second, then back to the start.
Up and down: the same, reversing instead of jumping back.
Square: the two bounds in turn, one step each.`;
const DOMAIN_TIP = `load: the bounds are shares of the link, and the device converts each step into a gap itself.
gap: the bounds are gaps in eight-byte words, as the engine counts them - even in gap is not even in bandwidth, the two being reciprocal.`;
const JITTER_TIP = `A random spread in words around every frame's gap, on top of whatever the shape is doing.
It is two-sided: the draw lands anywhere in ± this many words, so it makes the link busier as often as it makes it quieter and the average load stays where the shape put it.`;
const RUN_TIP = `How many frames in a row share one jitter draw. The count is drawn anew between these two bounds for every run.
1 to 1 spreads every frame on its own, which averages out inside a second. Longer runs make blocks of tight frames and blocks of loose ones - the load then moves from second to second, and the tight blocks are microbursts.`;

export function createShapingCard({
  context,
  state,
}: Pick<PacketGen, "context" | "state">): ShapingCard {
  const plan = createGenPlan();
  const sender = createProfileSender({ context, state });

  const change = (shaping: Partial<ShapingTexts>) =>
    state.change({ shaping: reshaped(state.now.shaping, shaping) });
  const choice = (name: "mode" | "domain" | "step", options: readonly Option[]) =>
    select(options, null, (value) => change({ [name]: value }));
  function box(name: "min" | "max" | "jitter" | "runLo" | "runHi", [min, max]: Limits) {
    const input = el("input", { type: "number", min, max });
    input.addEventListener("change", () => change({ [name]: input.value }));
    return input;
  }

  const boxes = {
    mode: choice("mode", []),
    domain: choice("domain", [
      ["load", "load"],
      ["gap", "gap"],
    ]),
    min: box("min", BOUNDS.load),
    max: box("max", BOUNDS.load),
    step: choice(
      "step",
      STEPS.map((step) => [step, stepName(step)]),
    ),
    jitter: box("jitter", [0, MAX_JITTER]),
    runLo: box("runLo", [1, MAX_RUN]),
    runHi: box("runHi", [1, MAX_RUN]),
  };
  boxes.mode.title = t(SHAPE_TIP);
  boxes.domain.title = t(DOMAIN_TIP);
  boxes.jitter.title = t(JITTER_TIP);
  for (const run of [boxes.runLo, boxes.runHi]) run.title = t(RUN_TIP);

  const from = el("span");
  const units = [el("span"), el("span")];
  const domain = labelled("in", boxes.domain);
  const least = labelled(from, boxes.min, units[0]);
  const most = labelled("to", boxes.max, units[1]);
  const every = labelled("every", boxes.step);
  const words = el("span", { text: "words" });
  const jitter = labelled("Jitter ±", boxes.jitter, words);
  const runs = el(
    "span",
    { class: "labelled" },
    labelled("words, held for", boxes.runLo),
    labelled("to", boxes.runHi, t("packets")),
  );
  const note = el("span", { class: "muted shaping-note", role: "status" });

  function drawControls(now: PacketGenState): void {
    const { shaping } = now;
    const shapes = Object.entries(SHAPE_NAMES);
    const byLoad = shaping.domain === "load";
    setOptions(boxes.mode, byLoad ? shapes : shapes.filter(([shape]) => shape !== "flat"));
    for (const [name, box] of Object.entries(boxes))
      box.value = shaping[name as keyof typeof boxes];
    for (const bound of [boxes.min, boxes.max]) {
      [bound.min, bound.max] = BOUNDS[shaping.domain].map(String) as [string, string];
    }
    const off = shaping.mode === "off";
    const held = off || shaping.mode === "flat";
    setText(from, t(held ? "at" : "from"));
    for (const unit of units) setText(unit, t(byLoad ? "%" : "× 8 B"));
    for (const part of [domain, least, jitter]) part.hidden = off;
    for (const part of [most, every]) part.hidden = held;
    runs.hidden = off || !hasRuns(now);
    words.hidden = hasRuns(now);
  }

  function drawPlan(now: PacketGenState): void {
    const frames = outgoing(now);
    plan.setConfig({
      frames,
      port: planPort(frames),
      profile: now.shaping.mode === "off" ? null : profileOf(now),
      captureDeltas: now.gapMode === CAPTURE_DELTAS,
    });
  }

  function drawNote(): void {
    const { now } = state;
    note.classList.toggle("bad", sender.refused);
    setText(note, now.shaping.mode === "off" ? "" : noteOf(now, sender.refused));
  }

  async function send(): Promise<void> {
    await sender.send();
    drawNote();
  }

  state.onChange((now, drawn) => {
    const others = ["frames", "gap", "gapMode", "route", "speedCur", "expert"] as const;
    const shape = changed(now, drawn, "shaping") || (drawn && hasRuns(now) !== hasRuns(drawn));
    if (shape) drawControls(now);
    if (!shape && !changed(now, drawn, ...others)) return;
    drawNote();
    if (now.expert) drawPlan(now);
    const shaped = [now, drawn].some((state) => state && state.shaping.mode !== "off");
    if (shape && shaped && !notGenerator(context.device())) void send();
  });

  const root = foldableCard(
    [cardTitle("TRAFFIC SHAPING"), help(HELP)],
    el(
      "div",
      { class: "shaping" },
      labelled("Profile", boxes.mode),
      ...[domain, least, most, every, jitter, runs],
      note,
    ),
    plan.el,
  );
  root.setFolded(readStored(FOLDED_KEY) === "1");
  root.onFold = (folded) => void writeStored(FOLDED_KEY, folded ? "1" : "0");
  return { root, send, onTheme: plan.onTheme };
}

/** What the bounds come to, or why the unit does not keep to them. */
function noteOf(now: PacketGenState, refused: boolean): string {
  const { domain } = now.shaping;
  if (refused && domain === "gap") return t("this device does not have profiles");
  if (refused && isPause(profileOf(now).maxWords)) {
    return t("0 % needs the newer generator firmware: update it on the Device page");
  }
  if (refused) return t("this device cannot walk a profile in load");
  const shares = sharesAtBounds(now);
  if (!shares) return t("load frames to see what that comes to");
  const [hi, lo] = shares.map((share) => fixed(share, 1));
  return t("{hi} % of the link at the tightest, {lo} % at the widest", { hi, lo });
}
