/** The Report control: what the pages show, as one PDF or one HTML file. */

import { messageOf } from "../../../core/shared/failure.ts";
import { getLang, t } from "../i18n.ts";
import { buildDocument, type ReportSection, renderBlocks } from "../report.ts";
import type { Page } from "../types.ts";
import { el, icon, notice, setText } from "../ui.ts";
import { listedUnit, perLanguage, shell, visiblePages } from "./state.ts";

/**
 * Also the file's extension, as `reportName` appends it unchanged.
 */
type Format = "pdf" | "html";

/**
 * With no sections, `pages` tells for each page tried whether it has a `report` at all. `saved` is
 * false when `saveReport` wrote no file, which is not an error. A call that never started gives
 * undefined instead of an outcome.
 */
export type ReportOutcome =
  | { readonly sections: 0; readonly pages: readonly string[] }
  | { readonly sections: number; readonly saved: string | false }
  | { readonly error: string };

const LAST_WORD_MS = 2500;

const control = perLanguage(() => {
  const word = el("span", { text: "Report" });
  const button = el(
    "button",
    {
      type: "button",
      class: "tab",
      title: "Save what the pages show as a PDF",
      "aria-haspopup": "true",
      "aria-expanded": "false",
    },
    icon("report"),
    word,
  );
  // No `dest` is passed from the menu, so a failure is shown to the user as a notice.
  const item = (text: string, all: boolean, format: Format) =>
    el("button", { type: "button", onclick: () => void exportReport(all, format) }, text);
  const group = (heading: string, all: boolean) => [
    el("div", { class: "menu-heading", text: heading }),
    item("PDF", all, "pdf"),
    item("HTML", all, "html"),
  ];
  const menu = el(
    "div",
    { class: "reports-menu", hidden: true },
    group("This page", false),
    group("Every page", true),
  );
  const root = el("div", { class: "report-control" }, button, menu);

  const open = (on: boolean) => {
    // Done before hiding: an element in a hidden menu cannot keep the focus, and the keyboard user
    // would lose their place.
    if (!on && menu.contains(document.activeElement)) button.focus();
    menu.hidden = !on;
    button.ariaExpanded = String(on);
  };
  // A second click closes the menu again. While the window is locked the argument is false
  // whatever the menu's state, so it cannot be opened.
  button.addEventListener("click", () => open(menu.hidden && !shell.locked));
  root.addEventListener("keydown", ({ key }) => {
    if (key === "Escape") open(false);
  });
  // `relatedTarget` is null when the focus goes to nothing in the window; the menu then stays
  // open, and a click elsewhere is left to the document's listener.
  root.addEventListener("focusout", ({ relatedTarget }) => {
    if (relatedTarget instanceof Node && !root.contains(relatedTarget)) open(false);
  });
  return { root, word, button, open };
});

// Registered once, outside `perLanguage`, so that a new language adds no second listener;
// `control()` gives the current menu at each click. The button is excepted because its own handler
// has already run when the click arrives here, and the menu it just opened would close at once. A
// click on a menu item does close it.
document.addEventListener("click", ({ target }) => {
  const { button, open } = control();
  if (target instanceof Node && !button.contains(target)) open(false);
});

export const reportControl = () => control().root;

/** Only a unit's view has something to report. */
export function renderReportControl(): void {
  const { root, open } = control();
  const absent = shell.deviceId === null;
  root.classList.toggle("absent", absent);
  if (absent || shell.locked) open(false);
}

let wordTimer = 0;

/** The control tells how far it is; a last word gives way to its name. */
function say(word: string, last = false): void {
  // Without this, the timer of an earlier last word could put "Report" over the progress of a
  // newer export.
  clearTimeout(wordTimer);
  setText(control().word, t(word));
  if (last) wordTimer = window.setTimeout(say, LAST_WORD_MS, "Report");
}

/**
 * One export at a time: a second call meanwhile returns undefined and leaves the control's word
 * alone. The `finally` below clears this on every way out.
 */
let reporting = false;

/** Of every page of the unit on screen or of the page shown; `dest` saves without asking where. */
export async function exportReport(
  all: boolean,
  format: Format = "pdf",
  dest?: string,
): Promise<ReportOutcome | undefined> {
  if (reporting || shell.deviceId === null) return undefined;
  reporting = true;
  say("Working…");
  try {
    // With no page shown the list is empty, and the export ends as "Nothing to report".
    const pages = all ? visiblePages() : [shell.current].filter((page) => page !== null);
    const name = reportName(all, format); // the user may go elsewhere meanwhile
    const dev = listedUnit(shell.deviceId);
    const sections = await sectionsOf(pages);
    if (sections.length === 0) {
      say("Nothing to report", true);
      return {
        sections: 0,
        pages: pages.map((page) => `${page.title}:${page.report ? "has" : "none"}`),
      };
    }
    say("Saving…");
    // For a single page the section's title is appended, as in "Kelvane report - Device". There is
    // a first section by now, since an empty list has returned above.
    const title = t("Kelvane report");
    const report = buildDocument({
      sections,
      dev,
      appVersion: kelvane.appVersion || "0.0.0",
      title: all ? title : `${title} - ${sections[0]?.title}`,
      lang: getLang(),
      t,
    });
    const saved = await kelvane.saveReport(report, name, { dest, format });
    if (saved) say("Saved", true);
    else say("Report");
    return { sections: sections.length, saved };
  } catch (error) {
    console.error("[report]", error);
    say("Report");
    const why = messageOf(error);
    // A caller that gave `dest` learns of the failure from the outcome alone. The notice is not
    // awaited, so the control is free for another export while it is still open.
    if (dest === undefined) void notice("The report was not saved", why);
    return { error: why };
  } finally {
    reporting = false;
  }
}

/**
 * Pages are asked one after the other, which keeps the sections in their order. A page without a
 * `report`, with only null blocks, or whose report throws is left out.
 */
async function sectionsOf(pages: readonly Page[]): Promise<ReportSection[]> {
  const sections: ReportSection[] = [];
  for (const page of pages) {
    try {
      const blocks = (await page.report?.())?.filter((block) => block !== null) ?? [];
      if (blocks.length > 0) sections.push({ title: t(page.title), html: renderBlocks(blocks) });
    } catch (error) {
      console.error(`[report of ${page.title}]`, error); // the other pages still have theirs
    }
  }
  return sections;
}

function reportName(all: boolean, extension: Format): string {
  const device = listedUnit(shell.deviceId);
  // Each run of characters other than letters, digits, `_`, `.` and `-` becomes one hyphen: "Lab
  // 2/A" gives "Lab-2-A".
  const unit = (device?.name || device?.model || "kelvane").replace(/[^\w.-]+/g, "-");
  const page = shell.current?.title.toLowerCase().replace(/\W+/g, "-") ?? "page";
  // UTC, to the minute: 07:08 ends as `0708`, right behind the day. Two reports of the same kind
  // within one minute get the same name.
  const time = new Date().toISOString().slice(0, 16).replace(/[T:]/g, "");
  return `${unit}-${all ? "report" : page}-${time}.${extension}`;
}
