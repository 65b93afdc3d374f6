/** The GENERATOR LIST card: the frame table, how its rows go out, and the buttons that fill it. */

import { t } from "../../i18n.ts";
import {
  cardTitle,
  el,
  foldableCard,
  help,
  messageLine,
  setText,
  whileDisabled,
} from "../../ui.ts";
import { addPacketButton } from "./addpacket.ts";
import { copyText, framesFromText, insertFrames } from "./clipboard.ts";
import type { ListCard, Loaders, PacketGen } from "./parts.ts";
import { NO_SELECTION } from "./records.ts";
import { deleteSelected } from "./rows.ts";
import { createSending } from "./sending.ts";
import { createTable } from "./table.ts";

const HELP =
  "The frames the device replays in sequence (16 KB of frame memory), from a capture, Add packet or a saved configuration. Output goes to port A, port B, or - per packet - to the port each frame carries; the two ports never transmit at the same instant. Drag rows to reorder; double-click or right-click a cell to edit it on every selected row. Drag a field from PACKET VIEW onto the header to add it as a column; right-click the header for more. Ctrl+Z undoes.";
const DELETE_TIP =
  "Delete the selected frames (Delete key, Ctrl+Z to undo; Ctrl+C / Ctrl+V copy and paste them)";

export function createListCard(page: PacketGen, loaders: Loaders): ListCard {
  const { state } = page;
  const tableHolder = createTable(page);
  const message = messageLine();
  message.onclick = (event) => event.stopPropagation(); // its text may be selected
  const root = foldableCard(
    [cardTitle("GENERATOR LIST"), help(HELP), message],
    tableHolder,
    createSending(page),
  );
  root.classList.add("frame-list");
  root.setGrow(true);

  const loader = (text: string, load: () => Promise<void>) => {
    const button = el("button", {
      type: "button",
      text,
      onclick: () => {
        state.change({ message: "" });
        void whileDisabled(button, load);
      },
    });
    return button;
  };
  const remove = el("button", {
    type: "button",
    text: "Delete",
    title: DELETE_TIP,
    onclick: () => state.change(deleteSelected(state.now)),
  });
  const clear = el("button", {
    type: "button",
    text: "Clear",
    onclick: () => state.change({ frames: [], ...NO_SELECTION, fileLabel: "" }),
  });
  const fileLabel = el("span", { class: "muted list-origin" });

  state.onChange((now) => {
    remove.disabled = now.sel.size === 0;
    setText(fileLabel, now.frames.length > 0 ? now.fileLabel : t("No frames loaded"));
    message.say(now.message, now.done ? null : "bad");
  });

  return {
    root,
    tableHolder,
    fileButtons: [
      loader("Load capture file…", () => loaders.loadCapture()),
      loader("Prepared frames…", loaders.loadPrepared),
      addPacketButton(page),
      remove,
      clear,
      loader("Save config…", loaders.saveConfig),
      loader("Load config…", loaders.loadConfig),
      fileLabel,
    ],
    copyText: () => copyText(state.now),
    framesFromText,
    insertFrames: (rows, text) => insertFrames(page, rows, text),
  };
}
