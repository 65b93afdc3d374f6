/** The way to a unit and to its pages, taken as a user does. */

import type { Page } from "puppeteer-core";

const SIGNPOST = ":is(.tab, .rail-item:not([hidden]))";

/**
 * Clicks on tabs and on items of the rail by their texts, each when the one before has led there.
 * While the window still reads the code of its pages it keeps a click for later, and shows first what
 * it was started with: another unit's page has the same buttons.
 */
export async function goTo(page: Page, ...places: string[]): Promise<void> {
  for (const place of places) {
    await page.locator(`${SIGNPOST}::-p-text(${place})`).click();
    await page.waitForSelector(`${SIGNPOST}.active::-p-text(${place})`);
  }
}
