/** The boxes that say how the load changes while the list is sent. */

import { t } from "../../i18n.ts";
import { el, labelled, type Option, select, setOptions, setText } from "../../ui.ts";
import type { PacketGen } from "./parts.ts";
import { hasRuns } from "./profile.ts";
import type { PacketGenState } from "./records.ts";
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

/** `note` stands at the end of the line. */
export function createShapeBar(
  { state }: Pick<PacketGen, "state">,
  note: HTMLElement,
): HTMLElement {
  function change(texts: Partial<ShapingTexts>, isTyped = true): void {
    const shaping = reshaped(state.now.shaping, texts);
    state.change({ shaping, ...(isTyped && { typedShape: shaping }) });
  }
  const choice = (name: "mode" | "domain" | "step", options: readonly Option[]) =>
    select(options, null, (value) => change({ [name]: value }));
  function box(name: "min" | "max" | "jitter" | "runLo" | "runHi", [min, max]: Limits) {
    const input = el("input", { type: "number", min, max });
    let isUndone = false;
    input.addEventListener("input", (event) => {
      isUndone = event instanceof InputEvent && event.inputType.startsWith("history");
    });
    input.addEventListener("change", () => change({ [name]: input.value }, !isUndone));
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

  const fromWords = el("span");
  const units = [el("span"), el("span")];
  const domain = labelled("in", boxes.domain);
  const from = labelled(fromWords, boxes.min, units[0]);
  const to = labelled("to", boxes.max, units[1]);
  const every = labelled("every", boxes.step);
  const words = el("span", { text: "words" });
  const jitter = labelled("Jitter ±", boxes.jitter, words);
  const runs = el(
    "span",
    { class: "labelled" },
    labelled("words, held for", boxes.runLo),
    labelled("to", boxes.runHi, el("span", { text: "packets" })),
  );

  function draw(now: PacketGenState): void {
    const { shaping } = now;
    const shapes = Object.entries(SHAPE_NAMES);
    const byLoad = shaping.domain === "load";
    setOptions(boxes.mode, byLoad ? shapes : shapes.filter(([shape]) => shape !== "flat"));
    for (const [name, box] of Object.entries(boxes)) {
      box.value = shaping[name as keyof typeof boxes];
    }
    const [least, most] = BOUNDS[shaping.domain];
    for (const bound of [boxes.min, boxes.max]) {
      bound.min = String(least);
      bound.max = String(most);
    }
    const off = shaping.mode === "off";
    const held = off || shaping.mode === "flat";
    setText(fromWords, t(held ? "at" : "from"));
    for (const unit of units) setText(unit, t(byLoad ? "%" : "× 8 B"));
    for (const part of [domain, from, jitter]) part.hidden = off;
    for (const part of [to, every]) part.hidden = held;
    runs.hidden = off || !hasRuns(now);
    words.hidden = hasRuns(now);
  }

  state.onChange((now, drawn) => {
    if (changed(now, drawn, "shaping", "fpga")) draw(now);
  });

  const profile = labelled("Profile", boxes.mode);
  return el("div", { class: "shaping" }, profile, domain, from, to, every, jitter, runs, note);
}
