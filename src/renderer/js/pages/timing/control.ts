/** How a unit's clock starts, stamps and follows its references. Each change applies at once. */

import { appliedSteps, type Scale } from "../../../../core/shared/ppsdelay.ts";
import { createChanges } from "../../changes.ts";
import { createFeatureForm } from "../../featureform.ts";
import { featureCalls } from "../../features.ts";
import { t } from "../../i18n.ts";
import { sentences } from "../../phrases.ts";
import type { PageContext, PageSignal } from "../../types.ts";
import { card, cardTitle, el, row, saveButton } from "../../ui.ts";
import { ANTENNA_SCALE, compScale } from "./delay.ts";
import { createDelayLine } from "./delayline.ts";
import { PPS_SETTINGS, settingLine, TIMESTAMP_SETTINGS } from "./settings.ts";

const COMP_HELP =
  "The external PPS cable’s delay: the pulse reaches the unit this much after its source, so the time is set this much forward while it follows the external PPS.";

/**
 * Chooses the text by the scale's largest step count, not by its ns: 4295 steps gives the 1000 ns
 * text, 255 the 59.37 ns text, and 1 the text for whole steps of 64 ns. The limits are written out
 * in the texts, so they have to be changed together with the scales.
 */
function compHelp({ largest }: Scale): string {
  if (largest > 255) {
    return sentences(
      t(COMP_HELP),
      t(
        'In ns, or type the cable itself - "30 m", "100 ft" - and the field converts it at 5.05 ns per metre of coax. 1000 ns at most, about 198 m of RG-58 or 255 m of LMR-400, in steps of 0.23 ns (5 cm). The GPS PPS is not affected.',
      ),
    );
  }
  if (largest > 1) {
    return sentences(
      t(COMP_HELP),
      t(
        'In ns, or type the cable itself - "10 m", "30 ft" - and the field converts it at 5.05 ns per metre of coax. 59.37 ns at most, about 11.7 m, in steps of 0.23 ns - update the capture engine for longer cables. The GPS PPS is not affected.',
      ),
    );
  }
  return "The external PPS cable’s delay: this unit’s capture engine applies it in steps of 64 ns, so it is 0 or 64 ns at most (update the capture engine for 0.23 ns steps). The GPS PPS is not affected.";
}

export function createControl(context: PageContext, signal: PageSignal) {
  const id = context.deviceId();
  const device = context.device();
  // Worked out once, so the help text, the field and draw all count in the same steps for as long
  // as this page object lives.
  const scale = compScale(device);
  /** ns; null for a unit that has none. */
  let antennaDelay: number | null = null;

  // draw is hoisted and can be handed over here, but it reads form and the lines declared below,
  // so it must not run before they exist.
  const changes = createChanges(signal, draw);
  const change = (put: Parameters<typeof form.change>[0]) =>
    void changes.make(() => form.change(put));
  const timestamp = TIMESTAMP_SETTINGS.map((setting) => settingLine(setting, change));
  const pps = PPS_SETTINGS.map((setting) => settingLine(setting, change));
  const compensation = createDelayLine({
    label: "PPS compensation",
    help: compHelp(scale),
    scale,
    // What arrives is a count of steps, already rounded and limited by the delay line: 60.6 ns on
    // the fine scale comes as 260, and that is what the feature field holds.
    typed: (steps) =>
      change((into) => {
        into.PPSCompensation = steps;
      }),
  });
  const antenna = createDelayLine({
    label: "GPS antenna cable delay",
    help: 'The GPS antenna cable’s delay: the satellites’ signal reaches the receiver this much late, and the receiver moves its PPS forward by it. In ns, or type the cable itself - "25 m", "80 ft" - and the field converts it at 5.05 ns per metre of coax. 1000 ns at most, about 198 m of RG-58 or 255 m of LMR-400. The receiver applies it in whole nanoseconds, 20 cm of cable. Saved with Save to device.',
    scale: ANTENNA_SCALE,
    emptyIsNone: true,
    // This scale has a step of 1, so steps are ns. The delay is no feature field, hence its own
    // call in place of form.change.
    typed: (ns) => void changes.make(() => setAntennaDelay(ns)),
  });
  // The arrow puts off reading form until the click. save has to be built first, because the form
  // is given save.dirty.
  const save = saveButton("Save to device", () => changes.make(form.keep));
  // The owned fields are taken from the two tables, so a setting added there joins the form by
  // itself; PPSCompensation has its own kind of line and is named by hand.
  const form = createFeatureForm(device, featureCalls(id), {
    owned: [
      ...[...TIMESTAMP_SETTINGS, ...PPS_SETTINGS].map(({ field }) => field),
      "PPSCompensation",
    ],
    show: draw,
    light: save.dirty,
    answered() {}, // what is refused, the changes tell
  });

  // Resolves to false on any answer but true and leaves antennaDelay as it was, so the next draw
  // puts the old value back. On success the new value is kept before the form is told, so that a
  // redraw from there already shows it.
  async function setAntennaDelay(ns: number): Promise<boolean> {
    if ((await kelvane.antennaDelaySet(id, ns)) !== true) return false;
    antennaDelay = ns;
    form.tookBesides();
    return true;
  }

  /** What the unit applies; while a change is under way, what the user wants of it. */
  function draw(): void {
    // Without applied features there is nothing to edit against, so the controls stay disabled.
    // This and the hiding of the antenna row happen even during a change; the values below do not.
    const told = form.applied();
    for (const { control } of [...timestamp, ...pps]) control.disabled = !told;
    compensation.field.disabled = !told;
    antenna.row.hidden = antennaDelay === null;
    // Going on would overwrite what the user has just chosen with the value from before the
    // change.
    if (changes.underWay()) return;
    if (antennaDelay !== null) antenna.show(antennaDelay);
    if (!told) return;
    for (const { show } of [...timestamp, ...pps]) show(told);
    // The stored field can hold more than the unit applies: 0x01f4 on a scale of 255 steps counts
    // as its low byte, 244, and is shown as 56.81 ns.
    compensation.show(appliedSteps(told.PPSCompensation, scale));
  }
  // Sets the first state before load has brought anything: the antenna row starts hidden, since
  // antennaDelay is still null.
  draw();

  return {
    cards: row(
      card(
        cardTitle("TIMESTAMP"),
        timestamp.map((line) => line.row),
      ),
      card(
        cardTitle("PPS"),
        pps.map((line) => line.row),
        compensation.row,
        antenna.row,
      ),
    ),
    save: el("div", { class: "actions" }, changes.line, save),

    async load(): Promise<void> {
      await form.load();
      const told = await kelvane.antennaDelayGet(id);
      // A change begun while the answer was on its way makes that answer out of date, so it is
      // dropped.
      if (changes.underWay()) return;
      antennaDelay = told ?? antennaDelay; // a unit that once told it has one
      draw();
    },
  };
}
