/** The frame table's columns: how each is called, and what it tells of a row. */

import { chainText } from "../../../dissect.ts";
import {
  cellValue,
  fieldColumn,
  labelOf,
  layersOf,
  PINNED,
  pathOf,
  resolvePath,
} from "../../../fieldcols.ts";
import {
  be16,
  fieldText,
  ipIdText,
  layout,
  type ModifierLayout,
  tcpSeqText,
} from "../../../frameedit.ts";
import { OS_LOCALE } from "../../../locale.ts";
import type { GeneratorRow, PacketGenState } from "../records.ts";

/** What the unit changes in an address or a port from lap to lap, and where it stands in a frame. */
export interface Modified {
  readonly mode: "srcMode" | "dstMode" | "sportMode" | "dportMode";
  readonly offset: keyof ModifierLayout;
}

export interface Column {
  readonly key: string;
  /** The heading, English in the table's own columns. */
  readonly label: string;
  readonly unit?: string;
  readonly align?: "num" | "mid";
  /** What "Select the same …" says. */
  readonly word: string;
  /** The cell's text; a column without texts holds a control. */
  readonly text?: (row: GeneratorRow, place: number) => string;
  /** What rows have in common that are the same; the text where this is missing. */
  readonly value?: (row: GeneratorRow) => unknown;
  /** What the box is called in which the value is typed, and how wide it is. */
  readonly box?: string;
  readonly modified?: Modified;
  /** How many letters have room in it, however narrow the window is. */
  readonly letters?: number;
  /** The share of the width that the others leave. */
  readonly share?: number;
}

export function addressText({ data, preamble }: GeneratorRow, end: "src" | "dst"): string {
  const { srcOffset, ipv6 } = layout(data);
  if (preamble > 0 || srcOffset === 0) return "";
  const size = ipv6 ? 16 : 4;
  // of an IPv6 address the unit changes the last four bytes
  const src = srcOffset + 4 - size;
  return fieldText(data, { t: ipv6 ? "ip6" : "ip4" }, end === "src" ? src : src + size, size);
}

function portText({ data, preamble }: GeneratorRow, end: "sportOffset" | "dportOffset"): string {
  const at = preamble > 0 ? 0 : layout(data)[end];
  return at === 0 ? "" : String(be16(data, at));
}

const address = (end: "src" | "dst") =>
  ({
    text: (row: GeneratorRow) => addressText(row, end),
    modified: { mode: `${end}Mode`, offset: `${end}Offset` },
    letters: 16,
    share: 30,
  }) as const;

const port = (end: "sport" | "dport") =>
  ({
    align: "num",
    letters: 5,
    text: (row: GeneratorRow) => portText(row, `${end}Offset`),
    modified: { mode: `${end}Mode`, offset: `${end}Offset` },
  }) as const;

const SIZE_FORMAT = new Intl.NumberFormat(OS_LOCALE);

const OWN: readonly Column[] = [
  { key: "on", label: "Send", align: "mid", word: "send setting", value: (row) => row.enabled },
  {
    key: "n",
    label: "#",
    align: "mid",
    word: "row",
    letters: 3,
    text: (_, place) => String(place + 1),
    value: (row) => row,
  },
  { key: "port", label: "Port", align: "mid", word: "port", value: (row) => row.port },
  {
    key: "bytes",
    label: "Bytes",
    align: "num",
    word: "size",
    letters: 6,
    text: ({ data }) => SIZE_FORMAT.format(data.length),
    box: "Frame size",
  },
  { key: "src", label: "Src IP", word: "source address", ...address("src"), box: "Source address" },
  { key: "sport", label: "Src port", word: "source port", ...port("sport"), box: "Source port" },
  {
    key: "dst",
    label: "Dst IP",
    word: "destination address",
    ...address("dst"),
    box: "Destination address",
  },
  {
    key: "dport",
    label: "Dst port",
    word: "destination port",
    ...port("dport"),
    box: "Destination port",
  },
  {
    key: "type",
    label: "Type",
    word: "type",
    text: ({ data, preamble }) => chainText(data, preamble),
    letters: 24,
    share: 40,
  },
  {
    key: "ipid",
    label: "IP-ID",
    align: "num",
    word: "IP-ID",
    letters: 5,
    text: ({ data, preamble }) => (preamble > 0 ? "" : ipIdText(data)),
    box: "IP-ID",
  },
  {
    key: "seq",
    label: "TCP seq",
    align: "num",
    word: "sequence number",
    letters: 10,
    text: ({ data, preamble }) => (preamble > 0 ? "" : tcpSeqText(data)),
    box: "TCP seq",
  },
  { key: "fcs", label: "Bad FCS", align: "mid", word: "FCS setting", value: (row) => row.badFcs },
  {
    key: "gap",
    label: "Gap",
    unit: "µs",
    align: "num",
    word: "gap",
    letters: 9,
    value: (row) => row.gapWords,
  },
  { key: "sfd", label: "SFD→SFD", align: "mid", word: "gap reference", value: (row) => row.sfd },
  {
    key: "gapmax",
    label: "Gap max",
    unit: "µs",
    align: "num",
    word: "gap max",
    letters: 9,
    value: (row) => row.gapMaxWords,
  },
];

const COLUMNS: ReadonlyMap<string, Column> = new Map(OWN.map((column) => [column.key, column]));

/** A dissected field's column, called as the first frame calls it that has the field. */
function columnOfField(frames: readonly GeneratorRow[], path: string): Column {
  const has = ({ data, preamble }: GeneratorRow) => resolvePath(layersOf(data, preamble), path);
  const first = frames.find(has);
  const label = first ? labelOf(layersOf(first.data, first.preamble), path) : path;
  const value = ({ data, preamble }: GeneratorRow) => cellValue(data, preamble, path);
  return {
    key: fieldColumn(path),
    label,
    word: label,
    text: (row) => value(row) || "—",
    value,
    letters: 18,
  };
}

/** From left to right; the user moves and removes all but the pinned ones at the end. */
export function columnsOf({ frames, columns, expert }: PacketGenState): readonly Column[] {
  const showMax = expert || frames.some(({ gapMaxWords }) => gapMaxWords > 0);
  const keys = [...columns, ...PINNED.filter((key) => key !== "gapmax" || showMax)];
  return keys.flatMap((key) => {
    const path = pathOf(key);
    return path === null ? (COLUMNS.get(key) ?? []) : columnOfField(frames, path);
  });
}
