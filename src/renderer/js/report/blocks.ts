/** What a page's report is made of. */

/** Figures are formatted by the page; a number is written plainly. */
export type ReportCell = string | number | null | undefined;
export type Fact = readonly [label: string, value: ReportCell];

export interface FactsBlock {
  readonly kind: "facts";
  readonly title: string;
  readonly rows: readonly Fact[];
}

export interface TableBlock {
  readonly kind: "table";
  readonly title: string;
  readonly headers: readonly string[];
  readonly rows: readonly (readonly ReportCell[])[];
}

export interface NoteBlock {
  readonly kind: "note";
  readonly text: string;
}

/** One of a chart's lines, as it is drawn. */
export interface ChartLine {
  readonly name: string;
  readonly color: string;
  readonly dashed?: boolean;
}

export interface ChartBlock {
  readonly kind: "chart";
  readonly title: string;
  /** A PNG as a data URL, shown at this size in CSS pixels. */
  readonly image: string;
  readonly width: number;
  readonly height: number;
  /** The window of time the picture covers: ms since the epoch. */
  readonly span?: readonly [from: number, until: number] | null;
  /** Named under the picture, where there are several. */
  readonly lines?: readonly ChartLine[];
}

export type ReportBlock = FactsBlock | TableBlock | NoteBlock | ChartBlock;

/** Empty rows are dropped, so that a page can write a conditional one in place. */
export const facts = (
  title: string,
  rows: readonly (Fact | null | undefined | false)[],
): FactsBlock => ({ kind: "facts", title, rows: rows.filter((row) => !!row) });

export const table = (
  title: string,
  headers: readonly string[],
  rows: readonly (readonly ReportCell[])[],
): TableBlock => ({ kind: "table", title, headers, rows });

export const note = (text: string): NoteBlock => ({ kind: "note", text });
