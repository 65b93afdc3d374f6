import type { Page } from "puppeteer-core";

export interface KeptRow {
  /** The frame in base64. */
  readonly data: string;
  readonly gapWords: number;
  readonly srcMode: number;
}

/** The Packet Generator's list as its next start would find it, once what was last done is drawn. */
export const keptList = (page: Page): Promise<readonly KeptRow[]> =>
  page.evaluate(`new Promise((done) => requestAnimationFrame(() => setTimeout(() => {
    document.dispatchEvent(new Event("visibilitychange")); // else it may take a moment longer
    const key = Object.keys(localStorage).find((name) => /^pg10:.+:0$/.test(name)) ?? "";
    done(JSON.parse(localStorage.getItem(key) ?? '{"frames":[]}').frames);
  })))`) as Promise<KeptRow[]>;
