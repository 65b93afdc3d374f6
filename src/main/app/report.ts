/** Writes a report as one file: a page that needs nothing else, or the same page on paper. */

import { readFileSync } from "node:fs";
import { join } from "node:path";
import { appRoot } from "../../core/basics/approot.ts";
import type { ReportDocument } from "../../core/shared/bridge.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { escapeMarkup } from "../../core/shared/markup.ts";
import type { AppContext, AppHandlers } from "./context.ts";
import { REPORT_CSS } from "./reportcss.ts";
import { saveFile } from "./savefile.ts";

const WORDMARK = "src/renderer/assets/ostevar-full.png";

/**
 * One HTML page serves both formats: it is saved as it is, or printed by the shell and saved as
 * PDF.
 */
export function reportHandlers({ shell }: AppContext) {
  async function target(name: string, format: "HTML" | "PDF"): Promise<string | null> {
    return shell.dialogs.saveFile({
      path: join(shell.paths.documents, name || "kelvane-report.pdf"),
      filters: [{ name: format, extensions: [format.toLowerCase()] }],
    });
  }

  return {
    async saveReport(doc, name, { dest, format } = {}) {
      // Without options, or with a format other than "html", the report becomes a PDF.
      const asHtml = format === "html";
      // A given dest skips the dialog. When neither yields a path, the answer is false and no page
      // is built.
      const path = dest || (await target(name, asHtml ? "HTML" : "PDF"));
      if (!path) return false;
      const page = reportPage(doc);
      if (asHtml) {
        await saveFile(path, page);
        return path;
      }
      // Whoever names the file may look at what was printed.
      if (dest) await saveFile(`${dest}.html`, page);
      // A failure is logged and then thrown on to the caller. The page saved beside dest stays, so
      // it can still be looked at when the printing failed.
      try {
        await saveFile(path, await shell.printPdf(page, pageFurniture(doc.title)));
        return path;
      } catch (error) {
        console.error("report: PDF failed", messageOf(error));
        throw error;
      }
    },
  } satisfies Partial<AppHandlers>;
}

/** Of the document's texts, the title alone comes as it was typed. */
function reportPage({ title, lang, head, body }: ReportDocument): string {
  return `<!doctype html>
<html lang="${escapeMarkup(lang)}" data-theme="light">
<head>
<meta charset="utf-8">
<title>${escapeMarkup(title)}</title>
<style>${REPORT_CSS}</style>
</head>
<body class="report">
${head.replace("%LOGO%", wordmark)}
${body}
</body>
</html>
`;
}

/**
 * Passed to replace as a function, so the image is read only when the head holds the placeholder,
 * and what it returns is inserted literally.
 */
function wordmark(): string {
  try {
    const image = readFileSync(join(appRoot(), WORDMARK));
    return `data:image/png;base64,${image.toString("base64")}`;
  } catch {
    // An image that cannot be read costs the report its logo, not the whole report.
    return "";
  }
}

/** What stands in the margins of every page. */
function pageFurniture(title: string): { header: string; footer: string } {
  // Header and footer are printed apart from the page, so REPORT_CSS does not reach them and each
  // line carries its full style.
  const line = (style: string, content: string) =>
    `<div style="box-sizing: border-box; width: 100%; padding: 0 12mm; color: #8a9099;
      -webkit-print-color-adjust: exact;
      font: 8px 'Segoe UI', system-ui, sans-serif; ${style}">${content}</div>`;
  // Chromium's PDF printing fills elements of these two classes with the current page and the
  // number of pages.
  const pages = '<span class="pageNumber"></span> / <span class="totalPages"></span>';
  return {
    header: line("", escapeMarkup(title)),
    footer: line(
      "display: flex; justify-content: space-between",
      `<span>Kelvane Manager</span><span>${pages}</span>`,
    ),
  };
}
