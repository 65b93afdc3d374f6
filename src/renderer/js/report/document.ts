/** The report as HTML: the pages' blocks, and the document with its cover. */

import type { ReportDocument } from "../../../core/shared/bridge.ts";
import type { DeviceInfo } from "../../../core/shared/devices.ts";
import { escapeMarkup } from "../../../core/shared/markup.ts";
import { fpgaText } from "../../../core/shared/versions.ts";
import type { ChartLine, Fact, ReportBlock, ReportCell, TableBlock } from "./blocks.ts";

/**
 * Null and undefined become an empty text, while 0 stays "0".
 */
const escaped = (text: ReportCell): string => escapeMarkup(String(text ?? ""));

const heading = (title: string) => (title ? `<h3>${escaped(title)}</h3>` : "");

const factRows = (rows: readonly Fact[]) =>
  rows
    .map(([label, value]) => `<tr><th>${escaped(label)}</th><td>${escaped(value)}</td></tr>`)
    .join("");

/**
 * An optional sign, then digits with spaces, dots or commas, then at most one of the listed units.
 * In "12.5 %" the first part takes "12.5 " with its space and the unit takes the rest.
 */
const FIGURE = /^[+-]?[\d\s.,]+(%|B|kB|MB|GB|b\/s|[Kk]b\/s|Mb\/s|Gb\/s|ns|us|ms|s)?$/;

function isFigure(cell: ReportCell): boolean {
  // Gaps count as figures, so a value that is missing does not move a column of numbers to the
  // left.
  if (typeof cell === "number" || cell === undefined || cell === null) return true;
  const text = cell.trim();
  // The pattern alone would also take a text of mere dots and commas, so a digit is asked for too.
  return ["", "—", "-"].includes(text) || (/\d/.test(text) && FIGURE.test(text));
}

function dataTable({ headers, rows }: TableBlock): string {
  // The widest of the header and the rows counts: one header over a row of three cells gives 3. A
  // reduce copes with any number of rows, where spreading them into Math.max could overflow the
  // stack.
  const columns = rows.reduce((most, row) => Math.max(most, row.length), headers.length);
  // A column goes to the right only if all its cells are figures; one word among them keeps it
  // left. The row count is asked because every() is true of an empty list.
  const right = Array.from(
    { length: columns },
    (_, column) => rows.length > 0 && rows.every((row) => isFigure(row[column])),
  );
  // Header and body share the flags in `right`, so a header stands on the same side as its
  // figures.
  const line = (tag: "th" | "td", cells: readonly ReportCell[]) => {
    const written = cells.map(
      (cell, column) => `<${tag}${right[column] ? ' class="r-r"' : ""}>${escaped(cell)}</${tag}>`,
    );
    return `<tr>${written.join("")}</tr>`;
  };
  const body = rows.map((row) => line("td", row)).join("");
  return `<table class="r-table"><thead>${line("th", headers)}</thead><tbody>${body}</tbody></table>`;
}

/** A single line is what the heading says. */
function lineNames(lines: readonly ChartLine[]): string {
  if (lines.length < 2) return "";
  const keys = lines.map(({ name, color, dashed }) => {
    const stroke = `border-top:2px ${dashed ? "dashed" : "solid"} ${escaped(color)}`;
    return `<span><i style="${stroke}"></i>${escaped(name)}</span>`;
  });
  return `<p class="r-lines">${keys.join("")}</p>`;
}

/**
 * buildDocument finds these time elements again by their exact markup and parses the datetime, so
 * the two must change together. An invalid time makes toISOString throw.
 */
const spanText = (span: readonly number[]): string =>
  span
    .map((ms) => new Date(ms))
    .map((at) => `<time datetime="${at.toISOString()}">${escaped(at.toLocaleString())}</time>`)
    .join(" → ");

function renderBlock(block: ReportBlock): string {
  switch (block.kind) {
    case "note":
      return `<p class="r-note">${escaped(block.text)}</p>`;
    case "facts":
      return `${heading(block.title)}<table class="r-facts">${factRows(block.rows)}</table>`;
    case "table":
      return `${heading(block.title)}${dataTable(block)}`;
    case "chart": {
      const size = `width:${block.width}px;height:${block.height}px`;
      const span = block.span ? `<p class="r-span">${spanText(block.span)}</p>` : "";
      const image = `<img class="r-chart" src="${block.image}" alt="" style="${size}">`;
      return `${heading(block.title)}${image}${lineNames(block.lines ?? [])}${span}`;
    }
  }
}

/** Missing blocks (a chart that held nothing) are passed over. */
export function renderBlocks(blocks: readonly (ReportBlock | null | undefined)[]): string {
  // A missing block leaves an empty text in the join, not a shorter list.
  return blocks.map((block) => (block ? renderBlock(block) : "")).join("\n");
}

export interface ReportSection {
  readonly title: string;
  /** The page's blocks, rendered. */
  readonly html: string;
}

type Unit = Partial<
  Pick<DeviceInfo, "name" | "model" | "mac" | "firmware" | "fpga" | "driver" | "apiVersion">
>;

export interface ReportContents {
  readonly sections: readonly ReportSection[];
  readonly dev: Unit | null | undefined;
  readonly appVersion: string;
  readonly title: string;
  readonly lang?: string;
  /** The translation of the document's own words. */
  readonly t?: (text: string) => string;
}

/**
 * An empty name gives way to the model. An fpga of 0 is not formatted and ends up as a dash, like
 * any other empty value.
 */
function identityRows({ dev, appVersion, t = (text) => text }: ReportContents): Fact[] {
  const rows: Fact[] = [
    ["Device", dev?.name || dev?.model],
    ["Model", dev?.model],
    ["MAC address", dev?.mac],
    ["Firmware", dev?.firmware],
    ["Capture engine", dev?.fpga ? fpgaText(dev.fpga) : null],
    ["Driver", dev?.driver],
    ["API", dev?.apiVersion],
    ["Manager", appVersion],
  ];
  return rows.map(([label, value]) => [t(label), value || "-"]);
}

/** `%LOGO%` stands for the wordmark, which the application process puts in. */
export function buildDocument(contents: ReportContents): ReportDocument {
  const { sections, dev, title, lang = "en", t = (text: string) => text } = contents;
  // Sections arrive as finished HTML, so the times are read back out of it. The sort is numerical
  // and mixes starts and ends of all charts.
  const times = sections
    .flatMap(({ html }) => [...html.matchAll(/<time datetime="(.*?)">/g)])
    .map(([, time = ""]) => Date.parse(time))
    .sort((a, b) => a - b);
  // The earliest and the latest time, which may come from different charts: 0, 60000, 90000,
  // 120000 gives 0 and 120000. No times give an empty list.
  const covered = [...times.slice(0, 1), ...times.slice(-1)];
  const unit = [dev?.name || dev?.model || "", dev?.mac && ` · ${dev.mac}`];
  const head = [
    '<section class="r-cover">',
    '<img class="r-logo" src="%LOGO%" alt="Ostevar">',
    `<h1>${escaped(title)}</h1>`,
    `<p class="r-sub">${escaped(unit.filter(Boolean).join(""))}</p>`,
    `<p class="r-when">${escaped(t("Written"))} ${escaped(new Date().toLocaleString())}`,
    times.length > 0 ? `<br>${escaped(t("Covering"))} ${spanText(covered)}` : "",
    "</p>",
    `<h3 class="r-toc-title">${escaped(t("Contents"))}</h3>`,
    `<ol class="r-toc">${sections.map((part) => `<li>${escaped(part.title)}</li>`).join("")}</ol>`,
    `<table class="r-facts r-meta">${factRows(identityRows(contents))}</table>`,
    "</section>",
  ].join("");
  // A section's html is already markup and goes in as it is; escaping it again would show the tags
  // as text.
  const body = sections
    .map(
      (part) =>
        `<section class="r-section"><div class="r-head"><h2>${escaped(part.title)}</h2></div>${part.html}</section>`,
    )
    .join("\n");
  // The title goes out unescaped here; only its copy in the head is escaped.
  return { title, lang, head, body };
}
