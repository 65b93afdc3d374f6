/** The rate that a port's detector measures against: the port's own link, or 1 Gb/s. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import { readStored, writeStored } from "../../storage.ts";
import type { PageContext } from "../../types.ts";
import { el, help, labelled, select } from "../../ui.ts";

const HELP =
  "The rate this port's detector measures everything against. Auto is the port's own link. Choose 1 Gb/s for traffic of a 1 Gb/s link that is mirrored onto this 10 Gb/s port: measured against the port, it could fill a tenth of it at most. Backlogs, peaks, flat-out time, burst durations and saturation events all follow this rate. The link itself is not touched. A change clears this port's graphs.";

export function createRateChoice(context: PageContext, port: PortIndex, onChange: () => void) {
  const id = context.deviceId();
  const key = `mb:rate:${context.device()?.mac ?? "x"}:${port}`;
  /** An answer counts only while nothing was asked after it. */
  let asked = 0;

  const choice = select(
    [
      ["auto", "Auto (port link)"],
      ["1g", "1 Gb/s"],
    ],
    "auto",
    async (rate) => {
      writeStored(key, rate);
      const turn = ++asked;
      await kelvane.microburstSetRate(id, port, rate === "1g");
      onChange();
      show(turn, await kelvane.microburstGetRate(id, port));
    },
  );
  const root = el("span", { class: "labelled" }, labelled("Measure against", choice), help(HELP));

  function show(turn: number, told: { readonly forced: boolean } | null): void {
    if (told && turn === asked) choice.value = told.forced ? "1g" : "auto";
  }

  function recall(): void {
    const stored = readStored(key);
    if (stored === "auto" || stored === "1g") choice.value = stored;
  }

  /** A unit that was restarted has forgotten what it was told. */
  async function load(): Promise<void> {
    const turn = ++asked;
    const told = await kelvane.microburstGetRate(id, port);
    root.hidden = !told; // older firmware has no such control
    if (told && !told.forced && choice.value === "1g" && turn === asked) {
      await kelvane.microburstSetRate(id, port, true);
      show(turn, await kelvane.microburstGetRate(id, port));
    } else {
      show(turn, told);
    }
  }

  // the page is made when the unit is found, and may not be opened for long
  recall();
  if (choice.value === "1g") void load();

  return { root, recall, load };
}
