/** The cells of the frame table: texts, and the controls that change their row where it stands. */

import {
  MAX_SENT_GAP,
  MAX_SENT_RANDOM_GAP,
  ROUTE_PER_FRAME,
} from "../../../../../core/shared/generatorframe.ts";
import { layout } from "../../../frameedit.ts";
import { t } from "../../../i18n.ts";
import { el, select, setText, setTip, switchInput, toggle } from "../../../ui.ts";
import { readFrom } from "../gaps.ts";
import { FIXED_GAP, type GeneratorRow, type PacketGenState } from "../records.ts";
import { fmtUs, GAP_TIP, isGap, parseUs, portOf, sentGap, usToWords } from "../timing.ts";
import type { Column, Modified } from "./columns.ts";

type Draw = (row: GeneratorRow, now: PacketGenState) => void;

export interface Cell {
  readonly root: HTMLTableCellElement;
  readonly draw: Draw;
}

/** Gives the cell's row other settings, as things stand then. */
export type Change = (
  settings: (now: PacketGenState, place: number) => Partial<GeneratorRow>,
) => void;

/** How a modified address or port changes from lap to lap. */
export const LAPS = ["", "+1", "-1", "rand."] as const;

/** The one of them that the row is sent with: the unit changes nothing that a frame does not have. */
export const lapOf = (row: GeneratorRow, { mode, offset }: Modified): number =>
  row.preamble === 0 && layout(row.data)[offset] ? row[mode] : 0;

interface Control {
  readonly control: HTMLElement;
  /** What has the focus and is read out. */
  readonly input: HTMLInputElement | HTMLSelectElement;
  readonly draw: Draw;
}

function sendBox(change: Change): Control {
  const input = el("input", { type: "checkbox" });
  input.onchange = () => change(() => ({ enabled: input.checked }));
  return {
    control: el("label", { class: "tick" }, input),
    input,
    draw: ({ enabled }) => {
      input.checked = enabled;
    },
  };
}

const PORTS = [
  [0, "A"],
  [1, "B"],
] as const;
function portChoice(change: Change): Control {
  const input = select(PORTS, 0, (port) => change(() => ({ port: Number(port) })));
  return {
    control: input,
    input,
    draw: ({ port }) => {
      input.value = String(port);
    },
  };
}

function badFcs(change: Change): Control {
  const control = toggle(null, false, (on) => change(() => ({ badFcs: on })));
  const input = switchInput(control);
  return {
    control,
    input,
    draw(row) {
      input.checked = row.badFcs;
      input.disabled = row.preamble > 0;
    },
  };
}

const SFD_TIP =
  "Gap from start delimiter to start delimiter: the frame's own length is taken off the gap typed";

function gapFrom(change: Change): Control {
  const control = toggle(null, false, (sfd) => change((now, place) => readFrom(now, place, sfd)));
  const input = switchInput(control);
  control.title = t(SFD_TIP);
  return {
    control,
    input,
    draw: ({ sfd }) => {
      input.checked = sfd;
    },
  };
}

/** A gap in µs, or in the unit typed behind it. */
function gapBox(
  onChange: (words: number) => void,
  show: (row: GeneratorRow, now: PacketGenState) => readonly [gap: string, tip: string],
): Control {
  const input = el("input", { type: "text", class: "gap" });
  let shown = "";
  input.onchange = () => {
    if (isGap(input.value)) onChange(usToWords(parseUs(input.value)));
    input.value = shown; // until the change is drawn, which it need not make
  };
  return {
    control: input,
    input,
    draw(row, now) {
      const [gap, tip] = show(row, now);
      if (gap !== shown) input.value = gap;
      shown = gap;
      setTip(input, tip);
    },
  };
}

/** The gap that a row goes out with, in words. */
export const gapOf = ({ gapMode, gap }: PacketGenState, { gapWords }: GeneratorRow) =>
  (gapMode === FIXED_GAP ? 0 : gapWords) || gap;

/** What becomes of a gap that is longer than the unit's table can hold. */
const heldTip = (words: number, most: number) =>
  words > most ? `\n${t("The unit waits {gap} at most", { gap: `${fmtUs(most)} µs` })}` : "";

function gapTip(row: GeneratorRow, now: PacketGenState): string {
  const gap = gapOf(now, row);
  if (!row.sfd) return t(GAP_TIP) + heldTip(gap, MAX_SENT_GAP);
  return t("{gap} from one start delimiter to the next: {idle} after this frame", {
    gap: `${fmtUs(gap)} µs`,
    idle: `${fmtUs(sentGap(now, row, gap))} µs`,
  });
}

const ownGap = (change: Change) =>
  gapBox(
    (gapWords) => change(() => ({ gapWords: Math.max(1, gapWords) })),
    (row, now) => [fmtUs(gapOf(now, row)), gapTip(row, now)],
  );

const MAX_TIP =
  "Above the gap, the idle time after this frame is drawn at random\nbetween the gap and this value for every frame sent. Empty: fixed gap.";

const mostText = ({ gapMaxWords }: GeneratorRow) => (gapMaxWords > 0 ? fmtUs(gapMaxWords) : "");

function mostGap(change: Change): Control {
  const made = gapBox(
    (gapMaxWords) => change(() => ({ gapMaxWords })),
    (row) => [
      mostText(row),
      `${t(MAX_TIP)}\n${t(GAP_TIP)}${heldTip(row.gapMaxWords, MAX_SENT_RANDOM_GAP)}`,
    ],
  );
  made.input.setAttribute("placeholder", t("fixed"));
  return made;
}

const CONTROLS: Readonly<Record<string, (change: Change) => Control>> = {
  on: sendBox,
  port: portChoice,
  fcs: badFcs,
  gap: ownGap,
  sfd: gapFrom,
  gapmax: mostGap,
};

const ONE_PORT = 'Set Output to "Per packet" to route each frame';

/** What stands in place of a control while the whole list is set by one; null while it is not. */
function plainText(key: string, row: GeneratorRow, now: PacketGenState): string | null {
  if (key === "port" && now.route !== ROUTE_PER_FRAME) return portOf(now, row) === 1 ? "B" : "A";
  if (now.gapMode !== FIXED_GAP) return null;
  return key === "gap" ? fmtUs(now.gap) : key === "gapmax" ? mostText(row) : null;
}

/** Changes the text in place: a new one would be a change of the table to who watches its size. */
function write(words: Text, text: string): void {
  if (words.data !== text) words.data = text;
}

function controlCell({ key, label }: Column, root: HTMLTableCellElement, change: Change): Draw {
  const words = document.createTextNode("");
  let made: Control | undefined;
  return (row, now) => {
    const plain = plainText(key, row, now);
    if (key === "port") setTip(root, plain === null ? "" : t(ONE_PORT));
    if (plain === null && !made) {
      made = CONTROLS[key]?.(change) as Control;
      made.input.ariaLabel = t(label);
    }
    write(words, plain ?? "");
    const shown = plain === null && made ? made.control : words;
    if (root.firstChild !== shown) root.replaceChildren(shown);
    if (plain === null) made?.draw(row, now);
  };
}

function textCell({ text, modified }: Column, root: HTMLTableCellElement, place: number): Draw {
  const words = document.createTextNode("");
  const lap = el("span", { class: "lap" });
  root.append(words);
  return (row) => {
    const step = modified ? lapOf(row, modified) : 0;
    write(words, text?.(row, place) ?? "");
    setText(lap, t(LAPS[step] ?? ""));
    if (step === 0) lap.remove();
    else if (!lap.isConnected) root.append(lap);
  };
}

export function createCell(column: Column, place: number, change: Change): Cell {
  const root = el("td", { class: column.align, role: "gridcell" });
  const isControl = column.key in CONTROLS;
  return {
    root,
    draw: isControl ? controlCell(column, root, change) : textCell(column, root, place),
  };
}
