/** Runs that start on the second: whether the unit has them, sets them up, and how they go. */

import type { GeneratorPps } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import { has, OPT } from "../../opts.ts";
import type { PacketGen } from "./parts.ts";

interface Counted extends Pick<GeneratorPps, "taken" | "missed"> {
  readonly sent: number;
  readonly lost: number;
}

/** The unit counts seconds in a byte. */
const since = (before: number, now: number) => (now - before + 256) % 256;
/** Well before a byte has gone round. */
const COUNT_EVERY_MS = 60_000;

export function createPps({ context, state }: Pick<PacketGen, "context" | "state">) {
  const id = context.deviceId();
  let counted: Counted | null = null;
  /** No run is being counted: the unit counts each from its start, whoever starts it. */
  let isOver = true;
  let polledAt = 0;
  /** The firmware that was seen to know of such runs, with or without a timing board. */
  let known: number | null = null;

  function noteOf({ aligned, taken, missed }: GeneratorPps): string {
    const last = counted ?? { taken, missed, sent: 0, lost: 0 };
    const sent = last.sent + since(last.taken, taken);
    const lost = last.lost + since(last.missed, missed);
    counted = { taken, missed, sent, lost };
    return aligned
      ? t("on the second · {s} seconds sent · {m} missed", { s: sent, m: lost })
      : t("looking for the second…");
  }

  async function poll(): Promise<void> {
    polledAt = performance.now();
    const pps = await kelvane.pktgenPps(id);
    const { fpga, running } = state.now;
    if (isOver && running) counted = null;
    isOver = !running;
    if (!pps && known === fpga) return; // a refused question tells nothing
    known = pps && fpga;
    const ppsShown = pps !== null && has(context.device(), OPT.GPS);
    state.change({ ppsShown, ppsNote: ppsShown && pps.enabled ? noteOf(pps) : "" });
  }

  return {
    poll,

    /** For a run that nobody watches: its seconds are counted all the same. */
    count(): void {
      const { running, ppsShown, pps } = state.now;
      if (!running) isOver = true;
      const isDue = isOver || performance.now() - polledAt >= COUNT_EVERY_MS;
      if (isDue && running && ppsShown && pps !== "off") void poll();
    },

    /** Sets up what the page shows. Answers why the unit cannot start so; null when it can. */
    async apply(): Promise<string | null> {
      await poll();
      const { ppsShown, pps, ppsLead } = state.now;
      if (!ppsShown) {
        if (known !== null) await kelvane.pktgenPpsSet(id, false, 0);
        return null;
      }
      if ((await kelvane.pktgenPpsSet(id, pps !== "off", ppsLead)) !== true) {
        return t("The device refused the PPS alignment.");
      }
      counted = null;
      return pps === "off" ? null : follow(pps);
    },
  };

  /** The second is the timestamps' one: they are put on the same source. */
  async function follow(source: string): Promise<string | null> {
    const sync = await kelvane.syncGet(id);
    if (!sync?.supported || sync.mode === source) return null;
    state.change({ message: t("Putting the timestamps on the PPS…") });
    const answer = await kelvane.syncSet(id, source);
    state.change({ message: "" });
    return answer && "error" in answer ? t(answer.error) : null;
  }
}
