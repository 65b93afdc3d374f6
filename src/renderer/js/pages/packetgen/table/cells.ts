/** The cells of the frame table: texts, and the controls that change their row where it stands. */

import { t } from "../../../i18n.ts";
import { el, select, setText, setTip, switchInput, toggle } from "../../../ui.ts";
import { readFrom } from "../gaps.ts";
import { FIXED_GAP, type GeneratorRow, type PacketGenState } from "../records.ts";
import { fmtUs, GAP_TIP, parseUs, portOf, sentGap, usToWords } from "../timing.ts";
import type { Column } from "./columns.ts";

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
const ONE_PORT = 'Set Output to "Per packet" to route each frame';

function portChoice(change: Change): Control {
  const input = select(PORTS, 0, (port) => change(() => ({ port: Number(port) })));
  return {
    control: input,
    input,
    draw(row, now) {
      input.value = String(portOf(now, row));
      input.disabled = now.route !== 4;
      setTip(input, input.disabled ? t(ONE_PORT) : "");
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
    onChange(usToWords(parseUs(input.value)));
    input.value = shown; // until the change is drawn, which it need not make
  };
  return {
    control: input,
    input,
    draw(row, now) {
      const [gap, tip] = show(row, now);
      if (gap !== shown) input.value = gap;
      shown = gap;
      input.disabled = now.gapMode === FIXED_GAP;
      setTip(input, tip);
    },
  };
}

/** The gap that a row goes out with, in words. */
export const gapOf = (now: PacketGenState, { gapWords }: GeneratorRow) =>
  (now.gapMode === FIXED_GAP ? 0 : gapWords) || now.gap;

function gapTip(row: GeneratorRow, now: PacketGenState): string {
  if (!row.sfd) return t(GAP_TIP);
  const gap = gapOf(now, row);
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

function mostGap(change: Change): Control {
  const made = gapBox(
    (gapMaxWords) => change(() => ({ gapMaxWords })),
    ({ gapMaxWords }) => [
      gapMaxWords > 0 ? fmtUs(gapMaxWords) : "",
      `${t(MAX_TIP)}\n${t(GAP_TIP)}`,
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

export function createCell(column: Column, place: number, change: Change): Cell {
  const root = el("td", { class: column.align, role: "gridcell" });
  const made = CONTROLS[column.key]?.(change);
  if (made) {
    made.input.ariaLabel = t(column.label);
    made.input.tabIndex = -1;
    root.append(made.control);
    return { root, draw: made.draw };
  }
  const { text, modified } = column;
  const words = el("span");
  const lap = modified && el("span", { class: "lap" });
  root.append(words, lap ?? "");
  return {
    root,
    draw(row) {
      const shown = text?.(row, place) ?? "";
      setText(words, shown);
      if (lap) setText(lap, shown && t(LAPS[row[modified.mode]] ?? ""));
    },
  };
}
