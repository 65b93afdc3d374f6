/** The module in each SFP cage: who made it, what it can do, and how it fares. */

import type { Reading } from "../../../../core/shared/reading.ts";
import type { SfpModule } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import { type FactsBlock, facts } from "../../report/blocks.ts";
import { card, cardTitle, factTable, row, setText, subtitle } from "../../ui.ts";
import { whileShown } from "../../whileshown.ts";
import { decode, type ModuleRow } from "./sfp.ts";

/** All is read each time: a module is swapped before the readings tell that its cage was empty. */
const REFRESH_MS = 5000;

/** `known` is called whenever it was read which modules there are. */
export function createCages(id: number, known: () => void) {
  const cages = [createCage(id, 0, "A"), createCage(id, 1, "B")];
  const root = row(...cages.map((cage) => cage.root));
  const refresh = whileShown(root, REFRESH_MS, async () => {
    for (const cage of cages) await cage.read();
    known();
  });

  return {
    root,
    module: (port: number) => cages[port]?.module() ?? null,
    read: refresh.now,

    withReading(reading: Reading): void {
      for (const [port, cage] of cages.entries()) cage.seen(reading.modules?.[port]);
      refresh.withReading(reading);
    },

    report: () => cages.map((cage) => cage.report()),
  };
}

function createCage(id: number, port: number, letter: "A" | "B") {
  const note = subtitle("reading…");
  const lines = factTable();
  let module: SfpModule | null = null;
  let rows: readonly ModuleRow[] | null = null;
  /** An empty cage may refuse to be read, and so may a unit that is busy: the readings tell. */
  let isEmpty = false;
  const absence = () => t(module || isEmpty ? "no module" : "The device did not answer.");

  return {
    root: card(cardTitle(`PORT ${letter}`), note, lines),
    module: () => module,

    seen(present: boolean | undefined): void {
      isEmpty = present === false;
    },

    async read(): Promise<void> {
      module = await kelvane.sfpModule(id, port);
      const live = module?.present && module.diagnostics ? await kelvane.sfpDom(id, port) : null;
      rows = decode(module, live);
      lines.show(rows ?? []);
      setText(note, absence());
      note.hidden = rows !== null;
    },

    report(): FactsBlock {
      const title = `${t("Port")} ${letter}`;
      if (!rows) return facts(title, [[t("SFP module"), absence()]]);
      return facts(
        `${title} — ${t("SFP module")}`,
        rows.map(([label, value]) => value !== undefined && [t(label), t(value)]),
      );
    },
  };
}
