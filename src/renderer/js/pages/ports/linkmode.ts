/** How the unit sits in its link: as two taps or in line, and at which rates. */

import type { Reading } from "../../../../core/shared/reading.ts";
import type { DeviceFeatures, SfpModule } from "../../../../core/shared/unitrecords.ts";
import { createChanges } from "../../changes.ts";
import { createFeatureForm } from "../../featureform.ts";
import { featureCalls } from "../../features.ts";
import { t } from "../../i18n.ts";
import { linkModeHead, putInline, spanSwitch, stopGenerators } from "../../inlinemode.ts";
import { type FactsBlock, facts } from "../../report/blocks.ts";
import type { PageContext, PageSignal } from "../../types.ts";
import { card, el, saveButton, subtitle, switchLine } from "../../ui.ts";
import { createSpeeds } from "./speeds.ts";
import { endTunnels } from "./tunnels.ts";

/** These units are not offered a loopback; one that was set elsewhere is reported. */
const SHOW_LOOPBACK = false;

export function createLinkMode(
  context: PageContext,
  signal: PageSignal,
  module: (port: number) => SfpModule | null,
) {
  const id = context.deviceId();
  const device = context.device();

  const span = spanSwitch((on) => change(on ? putSpan : putInline));
  const loopback = switchLine(
    "Loopback",
    "Each port sends what it receives back out of the same port: A retransmits what A receives, B what B receives.",
    false,
    (on) => change((into) => putLoopback(into, on)),
  );
  const changes = createChanges(signal, settle);
  const speeds = createSpeeds({
    context,
    changes,
    module,
    picked: () => form.tookBesides(),
  });
  const save = saveButton("Save to device", () => changes.make(form.keep));
  const form = createFeatureForm(device, featureCalls(id), {
    owned: ["InlineMode", "Loopback"],
    show: draw,
    light: save.dirty,
    answered() {}, // what is refused, the changes tell
  });

  function change(put: (into: DeviceFeatures) => void): void {
    void changes.make(async () => {
      if (!(await form.change(put))) return false;
      if (form.applied()?.InlineMode === 1) {
        await stopGenerators(id); // first: the link is live by now
        await endTunnels(id, device?.mac);
      }
      context.shapeChanged();
      return true;
    });
  }

  /** What the unit applies; while a change is under way, what the user wants of it. */
  function draw(): void {
    const told = form.applied();
    span.input.disabled = !told;
    loopback.input.disabled = told?.InlineMode !== 0;
    if (!told || changes.underWay()) return;
    span.input.checked = told.InlineMode === 0;
    loopback.input.checked = told.Loopback === 1;
  }
  draw();

  function settle(): void {
    draw();
    speeds.settle();
  }

  const root = card(
    linkModeHead(),
    span.row,
    SHOW_LOOPBACK && loopback.row,
    speeds.rows,
    subtitle("A rate takes effect at once; Save keeps it across a power cycle."),
    el("div", { class: "actions" }, save, changes.line),
  );

  return {
    root,
    load: form.load,
    learn: speeds.take,
    settle: speeds.settle,

    /** The mode may be changed elsewhere. */
    withReading({ inline }: Reading): void {
      if (!root.isConnected || changes.underWay()) return;
      speeds.settle();
      const told = form.applied();
      const differs = inline !== undefined && inline !== (told?.InlineMode === 1);
      if (!told || differs) void form.load();
    },

    report(): FactsBlock | null {
      const told = form.applied();
      if (!told) return null;
      const onOff = (value: number) => t(value === 1 ? "on" : "off");
      return facts(t("Mode"), [
        [t("Inline"), onOff(told.InlineMode)],
        [t("Loopback"), onOff(told.Loopback)],
        ...speeds.facts(),
      ]);
    },
  };
}

const putSpan = (into: DeviceFeatures) => {
  into.InlineMode = 0;
};

const putLoopback = (into: DeviceFeatures, on: boolean) => {
  into.Loopback = on ? 1 : 0;
};
