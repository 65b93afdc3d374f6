/** The board's own EEPROM: what the unit is, and what it keeps for its next start. */

import { t } from "../../i18n.ts";
import { cardTitle, el, foldableCard, subtitle, table } from "../../ui.ts";
import { eepromDump, eepromLines } from "./eepromfields.ts";
import { asked, type Output } from "./output.ts";

/**
 * The MAC field in the map ends at 0xfa + 6 = 256, so a shorter read would cut it off.
 */
const EEPROM_LEN = 256;

export function createEeprom(id: number, { say, action }: Output): HTMLElement {
  const result = el("div", { class: "eeprom selectable" });

  // Its button calls this directly and not through action, so it has to report progress and
  // failure on the shared line itself.
  async function read(): Promise<void> {
    say(t("reading…"));
    const bytes = await kelvane.diagEepromRead(id, 0, EEPROM_LEN).catch(() => null);
    // A call that fails and an answer without bytes end alike. The table of an earlier read stays
    // where it is.
    if (!bytes?.length) {
      say(t("the device did not answer"), "bad");
      return;
    }
    // Swaps table and dump together, so that repeated reads do not pile up below one another.
    result.replaceChildren(
      table(
        ["", "offset", "value"],
        eepromLines(bytes).map((cells) => ({ cells })),
      ),
      el("pre", { class: "mono", tabindex: 0 }, eepromDump(bytes)),
    );
    // Counts what came, which need not be the 256 bytes asked for. Fields beyond the end then show
    // fewer bytes or none.
    say(t("{n} bytes read", { n: bytes.length }), "ok");
  }

  return foldableCard(
    cardTitle("BOARD EEPROM"),
    subtitle(
      "The unit’s own I2C EEPROM: its device type and every persisted feature. The read covers all 256 bytes; the erase covers 0x00-0x7F only, because the upper half of these 24AA02E48-class parts is permanently write-protected and that is where the factory MAC sits, at 0xFA. The MAC cannot be erased - by this page or by anything else. What the erase does take is the device type and the saved settings, and the board then no longer says what it is.",
    ),
    result,
    el(
      "div",
      { class: "actions" },
      el("button", { type: "button", text: "Read", onclick: () => void read() }),
      action(
        "Erase EEPROM",
        "Erase the writable half of the board EEPROM (0x00-0x7F): device type and saved settings. The MAC is in the protected half and stays.",
        () => asked(kelvane.diagEepromErase(id), "EEPROM erased."),
      ),
    ),
  );
}
