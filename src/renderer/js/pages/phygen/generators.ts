/** The generators of a unit's two PHYs: each is started and stopped by itself, in SPAN mode only. */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import type { PhyGeneratorStats } from "../../../../core/shared/unitrecords.ts";
import { pause } from "../../pause.ts";
import type { Page, PageContext, PageSignal } from "../../types.ts";
import { card, el, row, sectionTitle } from "../../ui.ts";
import { whileShown } from "../../whileshown.ts";
import { createPortCard, type PortCard, type PortGenerator } from "./port.ts";

const REFRESH_EVERY_MS = 1000;
/** A PHY reports its run a moment after it was started. */
const STARTED_MS = 300;

export interface Generators extends Pick<Page, "available"> {
  /** What there is to know before one is started. */
  readonly words: string;
  readonly ports: PerPort<PortGenerator>;
  /** Refreshes what the cards count. */
  count(stats: PerPort<PhyGeneratorStats>): Promise<void>;
}

export function generatorsPage(
  context: PageContext,
  { words, ports, count, available }: Generators,
): Page {
  const id = context.deviceId();
  const signal: PageSignal = { busy: false, alert: false, good: false };
  let inline = false;
  const cards = ports.map((port, p) =>
    createPortCard(p as PortIndex, port, signal, () => void toggleRun(p)),
  );
  const root = el(
    "div",
    { class: "page phygen" },
    sectionTitle("Packet Generator"),
    card(el("div", { text: words })),
    row(cards.map((each) => each.root)),
  );
  const refresh = whileShown(root, REFRESH_EVERY_MS, async () => {
    const stats = await kelvane.phyGenStats(id);
    if (!stats) return;
    await count(stats);
    paint(stats);
  });

  function paint(stats?: PerPort<PhyGeneratorStats>): void {
    for (const [p, each] of cards.entries()) each.show(stats?.[p], inline);
  }
  paint();

  async function start({ line, start }: PortCard): Promise<void> {
    const features = await kelvane.featuresGet(id); // the last reading may be from before
    if (!features) return line.failed("The device did not answer.");
    inline = features.InlineMode === 1;
    paint();
    if (!inline) line.answered((await start()) === true);
  }

  /** A second click means the first one. */
  const turning = new Set<PortCard>();

  async function toggleRun(p: number): Promise<void> {
    const port = cards[p];
    if (!port || turning.has(port)) return;
    turning.add(port);
    try {
      const starts = !port.isRunning();
      port.line.say("");
      if (starts) await start(port);
      else port.line.answered((await kelvane.phyGenStop(id, p)) === true);
      if (starts) await pause(STARTED_MS);
      await refresh.now();
    } finally {
      turning.delete(port);
    }
  }

  return {
    title: "Packet Generator",
    root,
    signal,
    available,
    mount: () => void refresh.now(),

    onSample(reading) {
      if (reading.inline !== undefined) inline = reading.inline;
      refresh.withReading(reading);
    },

    async report() {
      await refresh.now();
      return cards.map((each) => each.report());
    },
  };
}
