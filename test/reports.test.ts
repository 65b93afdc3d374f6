/*
 * Saves one made-up report through the page's `kelvane.saveReport` in a running Manager and then
 * examines the files with other programs. The PDF goes through the file dialog and is read back
 * with `pdfinfo` and `pdftotext`. The HTML goes straight to a given path and is opened in a second
 * browser that notes every request and message box. Both tests share the Manager started before
 * them and its home folder, in which the first also looks for leftovers.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { afterAll, beforeAll, expect, test } from "vitest";
import { endBrowser, launchBrowser } from "../src/shell/browser.ts";
import { fileDialog } from "./program/filedialog.ts";
import { type Manager, startManager } from "./program/manager.ts";

/**
 * The title holds markup on purpose: put into a page unescaped it would become an element, and its
 * text would no longer equal this string.
 */
const TITLE = "Report <img src=x onerror=alert(1)>";
const CHART =
  "data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAAAAAA6fptVAAAACklEQVR4nGNgAAAAAgABSK+kcQAAAABJRU5ErkJggg==";
/**
 * A string pattern replaces just the first match, which is enough while the title has one `<` and
 * one `>`.
 */
const escaped = TITLE.replace("<", "&lt;").replace(">", "&gt;");
const REPORT = {
  title: TITLE,
  lang: "en",
  head: `<section class="r-cover"><img class="r-logo" src="%LOGO%"><h1>${escaped}</h1></section>`,
  body: Array.from(
    { length: 60 },
    (_, section) =>
      `<section class="r-section"><div class="r-head"><h2>Page ${section}</h2></div>
       <img class="r-chart" src="${CHART}" style="width:940px;height:100px"></section>`,
  ).join("\n"),
};

let manager: Manager;
beforeAll(async () => {
  manager = await startManager();
});
afterAll(() => manager.stop());

/**
 * The returned promise settles when the page's call does. Options left out vanish in the JSON.
 */
const save = (options: { dest?: string; format?: string }) =>
  manager.page.evaluate(
    `kelvane.saveReport(${JSON.stringify(REPORT)}, "", ${JSON.stringify(options)})`,
  );

test("a report on paper has its title and the page's number on every page", async () => {
  // Not awaited here: the call settles after the dialog is answered, so waiting now would never
  // end.
  const saved = save({ format: "pdf" });
  const dialog = await fileDialog(manager.page);
  await dialog.confirm();
  const file = join(manager.documents, "kelvane-report.pdf");
  expect(await saved).toBe(file);

  const run = (program: string, ...args: string[]) => execFileSync(program, args).toString();
  const info = run("pdfinfo", file);
  const pages = Number(/Pages:\s+(\d+)/.exec(info)?.[1]);
  expect(info).toMatch(/Page size:.*\(A4\)/);
  expect(pages).toBeGreaterThan(3);
  // `pdftotext` ends each page with a form feed, so four pages split into five pieces, of which
  // the last is empty and dropped.
  const texts = run("pdftotext", "-layout", file, "-").split("\f").slice(0, -1);
  expect(texts).toHaveLength(pages);
  for (const [index, text] of texts.entries()) {
    expect(text).toContain(TITLE);
    expect(text).toMatch(new RegExp(`Kelvane Manager\\s+${index + 1} / ${pages}`));
  }
  expect(texts[0]).not.toContain("PAGE 0");
  // The names are paths relative to `tmp`, so the filter below also catches a leftover by the name
  // of its folder.
  const left = readdirSync(join(manager.home, "tmp"), { recursive: true }).map(String);
  expect(left.filter((name) => /report|print|\.html$/.test(name))).toEqual([]);
  expect(
    left.filter((name) => name.endsWith("SingletonSocket")),
    "the window's",
  ).toHaveLength(1);
});

test("a report as a page asks for nothing and runs nothing", async () => {
  const file = join(manager.documents, "report.html");
  expect(await save({ dest: file, format: "html" })).toBe(file);
  expect(existsSync(`${file}.html`)).toBe(false);

  const profile = mkdtempSync(join(tmpdir(), "report-"));
  const browser = await launchBrowser(profile, ["--headless=new", "about:blank"]);
  try {
    const page = await browser.newPage();
    const asked: string[] = [];
    // Both listeners stand before the page is opened and feed one list, so an alert would show up
    // as an extra entry just as a request would. Addresses are cut to 40 characters, and the
    // expected one is cut alike.
    page.on("request", (request) => asked.push(request.url().slice(0, 40)));
    page.on("dialog", (dialog) => asked.push(dialog.message()));
    const address = pathToFileURL(file).href;
    await page.goto(address);
    expect(asked.filter((url) => !url.startsWith("data:"))).toEqual([address.slice(0, 40)]);
    expect(await page.title()).toBe(TITLE);
    expect(await page.$eval("h1", (heading) => heading.textContent)).toBe(TITLE);
    // An image that failed to load has a natural width of 0, so this also proves that `%LOGO%` was
    // filled in.
    const logo = await page.$eval(".r-logo", (image) => (image as HTMLImageElement).naturalWidth);
    expect(logo).toBe(828);
  } finally {
    // The browser has to end before its profile is removed, or it could still write there.
    await endBrowser(browser);
    rmSync(profile, { recursive: true, force: true, maxRetries: 5 });
  }
});
