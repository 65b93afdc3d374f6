/** The supply rails and the die's temperature, as the capture engine measures them itself. */

import type { PowerMonitor } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { cardTitle, el, foldableCard, setText, type TableRow, table } from "../../ui.ts";
import { whileShown } from "../../whileshown.ts";

/**
 * One row of the table. The decimals hold for each of its values.
 */
interface Rail {
  readonly label: string;
  readonly unit: string;
  readonly decimals: number;
  /** The fields of its present, lowest and highest value. */
  readonly values: readonly (keyof PowerMonitor)[];
}

/**
 * The three fields of a rail must stand in the order of the columns Now, Lowest and Highest, since
 * read() fills the cells by position.
 */
const XADC_RAILS: readonly Rail[] = [
  {
    label: "Die temperature",
    unit: "°C",
    decimals: 1,
    values: ["tempC", "tempMin", "tempMax"],
  },
  {
    label: "VCCINT (core)",
    unit: "V",
    decimals: 3,
    values: ["vccint", "vccintMin", "vccintMax"],
  },
  { label: "VCCAUX", unit: "V", decimals: 3, values: ["vccaux", "vccauxMin", "vccauxMax"] },
  { label: "VCCBRAM", unit: "V", decimals: 3, values: ["vccbram", "vccbramMin", "vccbramMax"] },
];

/**
 * In milliseconds, the pace handed to whileShown for asking the monitor again.
 */
const ASK_AGAIN_MS = 1000;

export function createSupply(id: number) {
  const readAt = el("span", { class: "muted" });
  const rails = table<TableRow>(
    ["Rail", ...["Now", "Lowest", "Highest"].map((label) => ({ label, num: true }))],
    [],
  );
  rails.classList.add("supply", "selectable");
  // The button's handler may name clear(), and through it now, before now exists: it runs on a
  // click, after createSupply() is done.
  const root = foldableCard(
    [
      cardTitle("SUPPLY MONITOR"),
      el("span", { class: "spacer" }),
      readAt,
      el("button", { type: "button", text: "Clear min/max", onclick: () => void clear() }),
    ],
    rails,
  );
  // Has to follow root, which it is given to tell whether the card is shown.
  const { now, withReading } = whileShown(root, ASK_AGAIN_MS, read);

  async function read(): Promise<void> {
    // A call that fails is treated like an answer of null.
    const monitor = await kelvane.xadcGet(id).catch(() => null);
    if (!monitor) {
      // One row takes the place of the rails, and the time goes too, so that no old value passes
      // for a present one.
      rails.setRows([{ cells: ["the monitor did not answer"] }]);
      setText(readAt, "");
      return;
    }
    rails.setRows(
      XADC_RAILS.map(({ label, unit, decimals, values }) => {
        // A value that is not finite shows as a dash, with its unit still behind it. With 3
        // decimals, 1 is written with three places.
        const text = (value: number) => (Number.isFinite(value) ? fixed(value, decimals) : "—");
        return { cells: [label, ...values.map((field) => `${text(monitor[field])} ${unit}`)] };
      }),
    );
    setText(readAt, t("read {t}", { t: new Date().toLocaleTimeString() }));
  }

  async function clear(): Promise<void> {
    // A failure is swallowed here, so that the reading below is asked for in either case.
    await kelvane.xadcClear(id).catch(() => null);
    await now();
  }

  return { root, now, withReading };
}
