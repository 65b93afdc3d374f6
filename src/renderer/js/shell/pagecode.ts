/** The code of the pages is most of the window's. Home is drawn before it is read. */

import { pause } from "../pause.ts";

type PageCode = typeof import("./pagetable.ts");

let code: PageCode;
/** Null once the code is there, and nothing waits any more. */
let waiting: (() => void)[] | null = [];

export async function readPageCode(): Promise<void> {
  code = await import("./pagetable.ts");
  for (let act = waiting?.shift(); act; act = waiting?.shift()) {
    setTimeout(act); // by itself: the window goes on answering, and the others whatever fails
    await pause(0);
  }
  waiting = null;
}

/** For all that needs a page. What comes before the code is there waits for it, in its order. */
export function withPages(act: () => void): void {
  if (waiting) waiting.push(act);
  else act();
}

/** Only for what `withPages` lets through. */
export const pageCode = (): PageCode => code;
