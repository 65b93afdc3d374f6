/** The module in each SFP cage: who made it, what it can do, and how it fares. */

import type { SfpModule } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import { type FactsBlock, facts } from "../../report/blocks.ts";
import { card, cardTitle, factTable, row, setText, subtitle } from "../../ui.ts";
import { whileShown } from "../../whileshown.ts";
import { decode, type ModuleRow } from "./sfp.ts";

/** How a module fares is asked every 5 s, and which it is every 30 s. */
const REFRESH_MS = 5000;
const MODULE_ROUNDS = 6;

/** `known` is called whenever it was read which modules there are. */
export function createCages(id: number, known: () => void) {
  const cages = [createCage(id, 0, "A"), createCage(id, 1, "B")];
  const root = row(...cages.map((cage) => cage.root));
  let round = 0;
  const refresh = whileShown(root, REFRESH_MS, async () => {
    const modules = round++ % MODULE_ROUNDS === 0;
    for (const cage of cages) await (modules ? cage.read() : cage.readDiagnostics());
    if (modules) known();
  });

  return {
    root,
    module: (port: number) => cages[port]?.module() ?? null,
    withReading: refresh.withReading,

    read(): Promise<void> {
      round = 0;
      return refresh.now();
    },

    report: () => cages.map((cage) => cage.report()),
  };
}

function createCage(id: number, port: number, letter: "A" | "B") {
  const note = subtitle("reading…");
  const lines = factTable();
  let module: SfpModule | null = null;
  let rows: readonly ModuleRow[] | null = null;

  async function readDiagnostics(): Promise<void> {
    const live = module?.present && module.diagnostics ? await kelvane.sfpDom(id, port) : null;
    rows = decode(module, live);
    lines.show(rows ?? []);
    setText(note, t("no module"));
    note.hidden = rows !== null;
  }

  return {
    root: card(cardTitle(`PORT ${letter}`), note, lines),
    module: () => module,
    readDiagnostics,

    async read(): Promise<void> {
      module = await kelvane.sfpModule(id, port);
      await readDiagnostics();
    },

    report(): FactsBlock {
      const title = `${t("Port")} ${letter}`;
      if (!rows) return facts(title, [[t("SFP module"), t("no module")]]);
      return facts(
        `${title} — ${t("SFP module")}`,
        rows.map(([label, value]) => value !== undefined && [t(label), t(value)]),
      );
    },
  };
}
