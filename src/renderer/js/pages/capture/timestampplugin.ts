/** What to know about Wireshark's timestamp plugin where the timestamps are switched on. */

import type { WiresharkStatus } from "../../../../core/shared/wireshark.ts";
import { t } from "../../i18n.ts";
import { sentences } from "../../phrases.ts";
import { el } from "../../ui.ts";

type State = WiresharkStatus["dll"]["state"];

const TOLD: Partial<Record<State, string>> = {
  current: "It is installed on this machine.",
  absent: "It is not installed on this machine.",
  old: "An older copy is installed on this machine.",
  missing: "This Manager has no build of it for the Wireshark found ({v}).",
  nowireshark: "Wireshark was not found on this machine.",
};

/** A sentence, and what a link to Home offers. */
const NOTES: Partial<Record<State, readonly [note: string, link?: string]>> = {
  absent: [
    "Timestamp plugin not installed: Wireshark would show the header as data.",
    "Install it from Home",
  ],
  old: ["An older timestamp plugin is installed.", "Update it from Home"],
  missing: ["No timestamp plugin for Wireshark {v} in this Manager."],
};

/** What was told last: there is one Wireshark, however many units. */
let status: WiresharkStatus | null = null;
let asked: Promise<void> | null = null;

async function ask(): Promise<void> {
  status = await kelvane.wiresharkStatus().catch(() => status); // what was known stays
  asked = null;
}

export function createTimestampPlugin(openHome: () => void) {
  const note = el("div", { class: "setting-note", hidden: true });
  const version = () => ({ v: status?.branch ?? "-" });

  return {
    note,

    /** All there is to say, under the switch's own help. */
    help(about: string): string {
      const told = status && TOLD[status.dll.state];
      return sentences(
        t(about),
        t(
          "Wireshark shows that header as 28 bytes of data in front of each frame unless the Kelvane timestamp plugin is installed: with it, the tap's time replaces the host's in the Time column. The plugin is installed from Home, in the Wireshark card.",
        ),
        told && t(told, version()),
      );
    },

    async refresh(): Promise<void> {
      asked ??= ask();
      await asked;
      const [words, link] = (status && NOTES[status.dll.state]) ?? [];
      note.hidden = !words;
      note.replaceChildren(
        words ? `${t(words, version())} ` : "",
        link ? el("button", { type: "button", class: "link", text: link, onclick: openHome }) : "",
      );
    },
  };
}
