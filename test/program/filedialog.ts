/** The shell's file dialog, worked as a user does: by what it shows, with mouse and keyboard. */

import type { ElementHandle, Page } from "puppeteer-core";

export interface FileDialog {
  readonly title: string;
  /** The names listed. */
  names(): Promise<string[]>;
  /** A double click on a folder, or a click on a place or on a folder above. */
  open(folder: string): Promise<void>;
  /** A click on the file; with more names, Ctrl and a click on each of the others. */
  choose(...names: string[]): Promise<void>;
  /** A click on the head of a column. */
  sort(column: string): Promise<void>;
  /** Types the name to save under, or the path to open. */
  name(text: string): Promise<void>;
  /** Presses the dialog's button, and agrees to replace a file when it asks. */
  confirm(): Promise<void>;
  cancel(): Promise<void>;
}

const BROWSE = ">>> dialog.browse";
const READY = `${BROWSE}:not([aria-busy="true"])`;

export async function fileDialog(page: Page): Promise<FileDialog> {
  // Only what is visible is looked for again and again, also inside the dialog's own tree.
  const dialog = await page.waitForSelector(READY, { visible: true });
  const title = (await dialog?.evaluate((element) => element.ariaLabel)) ?? "";

  async function find(selector: string, text: string): Promise<ElementHandle<Element>> {
    for (const element of await page.$$(`${BROWSE} ${selector}`)) {
      if ((await element.evaluate((each) => each.textContent)) === text) return element;
    }
    throw new Error(`the dialog shows no "${text}"`);
  }
  const gone = () => page.waitForFunction((element) => !element?.isConnected, {}, dialog);

  return {
    title,
    names: () => page.$$eval(`${BROWSE} .name`, (rows) => rows.map((row) => row.textContent ?? "")),
    async open(folder) {
      const button = await find("nav button", folder).catch(() => null);
      const before = await page.$(`${BROWSE} .trail [aria-current]`);
      if (button) await button.click();
      else await (await find(".folder .name", folder)).click({ count: 2 });
      await page.waitForFunction((element) => !element?.isConnected, {}, before);
    },
    async choose(first, ...others) {
      await (await find(".name", first ?? "")).click();
      await page.keyboard.down("Control");
      for (const name of others) await (await find(".name", name)).click();
      await page.keyboard.up("Control");
    },
    sort: async (column) => (await find(".heads button", column)).click(),
    async name(text) {
      await (await page.$(`${BROWSE} #name`))?.click({ count: 3 });
      await page.keyboard.type(text);
    },
    async confirm() {
      await (await page.$(`${BROWSE} footer .primary`))?.click();
      const closed = gone().then(() => null);
      const question = page.waitForSelector(">>> dialog.question .primary").catch(() => null);
      await (await Promise.race([closed, question]))?.click();
      await closed;
    },
    async cancel() {
      await page.keyboard.press("Escape");
      await gone();
    },
  };
}
