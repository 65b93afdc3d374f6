/** The card that says how the two ports stand to each other: taps of their own, or one link. */

import { BOTH } from "../../../../core/shared/ports.ts";
import type { Reading } from "../../../../core/shared/reading.ts";
import { createFeatureForm } from "../../featureform.ts";
import { featureCalls } from "../../features.ts";
import { t } from "../../i18n.ts";
import { linkModeHead, putInline, spanSwitch, stopGenerators } from "../../inlinemode.ts";
import { has, isSpe, OPT } from "../../opts.ts";
import { type FactsBlock, facts } from "../../report.ts";
import type { PageContext } from "../../types.ts";
import { card, switchLine } from "../../ui.ts";
import { createEee } from "./eee.ts";

/** What the page's Save is about; the rest of the block belongs to other pages. */
const OWNED = ["InlineMode", "Loopback"] as const;
type LinkSetting = (typeof OWNED)[number];

export type LinkMode = ReturnType<typeof createLinkMode>;

export interface LinkModeView {
  /** The unit is inline, or two taps again. */
  arrange(inline: boolean): void;
  light(unsaved: boolean): void;
  /** A change or a Save went through, or was refused. */
  answered(well: boolean): void;
}

export function createLinkMode(context: PageContext, view: LinkModeView) {
  const id = context.deviceId();
  const device = context.device();
  const loops = has(device, OPT.LOOPBACK);

  const span = spanSwitch((on) => void setFeature("InlineMode", on ? 0 : 1));
  const loopback = switchLine(
    "Loopback",
    "Send what is received on one port back out of the other one.",
    false,
    (on) => void setFeature("Loopback", on ? 1 : 0),
  );
  span.input.disabled = loopback.input.disabled = true; // until the unit has told its mode
  loopback.row.hidden = !loops;
  const eee = isSpe(device) ? [] : BOTH.map((p) => createEee(id, p, view.answered));

  const form = createFeatureForm(device, featureCalls(id), {
    owned: OWNED,
    show,
    light: view.light,
    answered() {}, // a Save and the changes tell it
  });
  const isInline = () => form.applied()?.InlineMode === 1;

  /** The last value of each setting wins. */
  const featQueue = new Map<LinkSetting, number>();
  let applying = false;

  async function setFeature(key: LinkSetting, value: number): Promise<void> {
    featQueue.set(key, value);
    if (applying) return;
    applying = true;
    try {
      for (const [next, wanted] of featQueue) {
        featQueue.delete(next);
        await applyFeature(next, wanted);
      }
    } finally {
      applying = false;
    }
  }

  async function applyFeature(key: LinkSetting, value: number): Promise<void> {
    const loop = key === "Loopback";
    if (loop && (isInline() || form.applied()?.Loopback === value)) return;
    const goesInline = !loop && value === 1;
    if (goesInline) for (const each of eee) each.off();
    const taken = await form.change((into) => {
      if (goesInline) putInline(into);
      else into[key] = value;
    });
    view.answered(taken);
    show();
    if (taken) {
      context.shapeChanged();
      if (goesInline) {
        for (const each of eee) await each.withdraw();
        await stopGenerators(id);
      }
    }
    await form.load();
  }

  /** A change ends with what the unit made of it. */
  async function load(): Promise<void> {
    if (!applying) await form.load();
  }

  function show(): void {
    const inline = isInline();
    if (!featQueue.has("InlineMode")) span.input.checked = !inline;
    span.input.disabled = false;
    loopback.input.checked = form.applied()?.Loopback === 1;
    loopback.input.disabled = inline;
    for (const each of eee) each.arrange(inline);
    view.arrange(inline);
  }

  return {
    root: card(
      linkModeHead(),
      span.row,
      loopback.row,
      eee.map(({ row }) => row),
    ),
    eee,
    isInline,
    load,
    keep: form.keep,
    /** What the ports offer is kept with the features, but is none of them. */
    tookSpeeds: form.tookBesides,

    /** Another program may have changed them, or the unit did not tell them before. */
    follow(block: Reading["block"]): void {
      const told = form.applied();
      if (block && OWNED.some((key) => block[key] !== told?.[key])) void load();
    },

    report(): FactsBlock | null {
      const told = form.applied();
      const word = (on: boolean) => t(on ? "on" : "off");
      return (
        told &&
        facts(t("Link mode"), [
          [t("SPAN mode"), word(told.InlineMode === 0)],
          loops && [t("Loopback"), word(told.Loopback === 1)],
        ])
      );
    },
  };
}
