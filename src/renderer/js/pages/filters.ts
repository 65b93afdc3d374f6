/** What a unit lets reach the capture: by packet type, by the fields of a header, by a pattern. */

import type { Reading } from "../../../core/shared/reading.ts";
import { t } from "../i18n.ts";
import { has, notGenerator, OPT } from "../opts.ts";
import { facts } from "../report.ts";
import type { DeviceRecord, Page, PageContext, PageSignal } from "../types.ts";
import { el } from "../ui.ts";
import { noticeReturns } from "../unitreturns.ts";
import { whileShown } from "../whileshown.ts";
import { createFieldFilter } from "./filters/field.ts";
import { createPatternFilter } from "./filters/pattern.ts";
import { createTypes } from "./filters/types.ts";

const RETRY_MS = 1000;

const available = (device: DeviceRecord) => has(device, OPT.FILTER) && notGenerator(device);

export function createFilters(context: PageContext): Page {
  const signal: PageSignal = {
    alert: false,
    good: false,
    get busy() {
      return reasons().length > 0;
    },
    get busyWhy() {
      return reasons().join(" · ");
    },
  };

  const types = createTypes(context, signal);
  const field = createFieldFilter(context, signal);
  const pattern = createPatternFilter(context, signal);
  const cards = [types, field, pattern];
  const root = el(
    "div",
    { class: "page filters-page" },
    cards.map((card) => card.root),
  );

  const load = (which = cards) => Promise.all(which.map((card) => card.load()));
  const untold = () => cards.filter((card) => !card.told());
  const retry = whileShown(root, RETRY_MS, async () => void (await load(untold())));

  /** A self test, which opens the filters and sets them again, ran when the page was shown. */
  let tested = false;
  /** Another program may have set a filter since the page was shown: a capture then lacks frames. */
  let captures = false;
  const isBack = noticeReturns();
  /** Cards whose unit may apply something else by now: it is asked until it answers. */
  const behind = new Set<(typeof cards)[number]>();

  function captureBegins({ capture, captureState, captureEnds }: Reading): boolean {
    if (!captureState && !capture) return false;
    const before = captures;
    captures = capture?.running || (captureState?.kind ?? "none") !== "none";
    // a short one is over by its first reading
    return !before && (captures || captureEnds !== undefined);
  }

  const device = context.device();
  if (device && available(device)) void load(); // the rail tells of filters on a page never shown

  /** Of what the unit applies, whatever the controls show. */
  function reasons(): string[] {
    const blocked = types.blocked();
    const several = t("{n} packet types are not captured", { n: blocked });
    return [
      blocked > 0 && (blocked === 1 ? t("1 packet type is not captured") : several),
      field.enabledThere() && t("a field filter is set"),
      pattern.enabledThere() && t("a pattern filter is set"),
    ].filter((reason) => reason !== false);
  }

  return {
    title: "Filters",
    root,
    signal,
    available,
    mount: () => void load(),
    onSample(reading) {
      const { selfTest, slow, updating } = reading;
      if (isBack(reading) || captureBegins(reading)) {
        for (const card of cards) behind.add(card);
      }
      for (const card of behind) {
        behind.delete(card);
        void card.follow().then((heard) => heard || !card.told() || behind.add(card));
      }
      if (selfTest) {
        tested = !slow && !updating;
      } else if (tested) {
        tested = false;
        void load();
      } else if (untold().length > 0) {
        retry.withReading(reading);
      }
    },
    async report() {
      await load(untold());
      const rows = [
        ...types.facts(),
        field.told() && ([t("Field filter"), t(field.enabledThere() ? "on" : "off")] as const),
      ];
      return rows.some(Boolean) ? [facts(t("Packet type filter"), rows)] : null;
    },
  };
}
