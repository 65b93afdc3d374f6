/** Paper: a page printed by a browser of its own, without scripts and without a network. */

import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { browserFolder, endBrowser, launchBrowser } from "./browser.ts";

/** A long report with many pictures takes most of a minute on a busy computer. */
const LONGEST_STEP_MS = 180_000;

export async function printPdf(
  html: string,
  furniture: { header: string; footer: string },
): Promise<Uint8Array> {
  const folder = browserFolder(tmpdir());
  await mkdir(folder, { recursive: true });
  const profile = await mkdtemp(join(folder, "kelvane-print-"));
  try {
    const browser = await launchBrowser(profile, ["--headless=new", "about:blank"]);
    try {
      const [page = await browser.newPage()] = await browser.pages();
      page.setDefaultTimeout(LONGEST_STEP_MS);
      await page.setJavaScriptEnabled(false);
      await page.setOfflineMode(true);
      await page.setViewport({ width: 1100, height: 1400 });
      await page.setContent(html);
      return await page.pdf({
        format: "A4",
        printBackground: true,
        preferCSSPageSize: true,
        displayHeaderFooter: true,
        headerTemplate: furniture.header,
        footerTemplate: furniture.footer,
        margin: { top: 0, right: 0, bottom: 0, left: 0 },
      });
    } finally {
      await endBrowser(browser);
    }
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
}
