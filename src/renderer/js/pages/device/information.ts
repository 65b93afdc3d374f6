/** The table of a unit's identity. A line that is behind offers its update in place. */

import type { FirmwareImage } from "../../../../core/shared/unitrecords.ts";
import { type FlashKind, updateLeft } from "../../fwflash.ts";
import { t } from "../../i18n.ts";
import type { DeviceRecord, PageContext } from "../../types.ts";
import { card, cardTitle, el, progressBar, setText } from "../../ui.ts";
import { IDENTITY, type IdentityRow, judge } from "./identity.ts";
import { imageFor, type Update, updateOf, updateUnit } from "./updates.ts";

export function createInformation(context: PageContext, connection: HTMLTableRowElement) {
  let shipped: FirmwareImage | null = null;
  const rows = IDENTITY.map((row) => informationRow(row, (kind) => void updateUnit(context, kind)));
  return {
    root: card(
      cardTitle("Device information"),
      el(
        "table",
        { class: "data identity" },
        el("tbody", null, ...rows.map(({ tr }) => tr), connection),
      ),
    ),
    draw(device: DeviceRecord) {
      const update = updateOf(device);
      for (const row of rows) row.draw(device, shipped, update);
    },
    async findShipped() {
      const device = context.device();
      if (device) shipped = await imageFor(device, "fpga");
    },
  };
}

function informationRow(row: IdentityRow, update: (kind: FlashKind) => void) {
  const value = el("td", { class: "selectable" }, "—");
  const bar = progressBar("Update");
  const words = el("span");
  const { flash } = row;
  const button = el("button", {
    type: "button",
    text: "Update",
    hidden: true,
    onclick: () => flash && update(flash),
  });

  /** What is expected of the version, or what the update of this line has to tell. */
  function tell(text: string, look: string, percent: number | null): void {
    setText(words, text);
    words.className = look;
    bar.hidden = percent === null;
    bar.value = percent ?? 0;
  }

  return {
    tr: el(
      "tr",
      null,
      el("th", { scope: "row", text: row.label }),
      value,
      el("td", null, el("span", { class: "expected" }, bar, words)),
      el("td", { class: "action" }, button),
    ),
    draw(device: DeviceRecord, shipped: FirmwareImage | null, update: Update | null) {
      setText(value, row.value(device) || "—");
      button.disabled = !!update?.running; // one at a time, whichever line it began on
      const verdict = judge(row, device, shipped);
      const want = verdict?.want;
      const left = flash && device.written?.flash === flash ? updateLeft(device) : null;
      const isCut = left && !device.written?.whole;
      // What failed here may have been made good since, by a power cycle or from elsewhere.
      const isMended =
        update?.look === "bad" && !update.running && verdict?.update === false && !isCut;
      const mine = update?.kind === flash && !isMended ? update : null;
      const failed = mine && !mine.running && mine.look !== "ok";
      button.hidden = !verdict?.update && !failed && !isCut;
      if (mine) tell(mine.words, mine.look, mine.percent);
      else if (left) tell(t(left), "warn", null);
      else if (want) tell(t("needs {want}", { want: t(want) }), "warn", null);
      else tell(verdict ? "✓" : "", "ok", null);
    },
  };
}
