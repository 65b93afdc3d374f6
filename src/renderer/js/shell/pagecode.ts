/** The code of the pages is most of the window's. Home is drawn before it is read. */

type PageCode = typeof import("./pagetable.ts");

let code: PageCode;
/** Null once the code is there. */
let waiting: (() => void)[] | null = [];

export async function readPageCode(): Promise<void> {
  code = await import("./pagetable.ts");
  const acts = waiting ?? [];
  waiting = null;
  for (const act of acts) {
    try {
      act();
    } catch (error) {
      reportError(error); // the others have nothing to do with it
    }
  }
}

/** For all that needs a page. What comes before the code is there waits for it, in its order. */
export function withPages(act: () => void): void {
  if (waiting) waiting.push(act);
  else act();
}

/** Only for what `withPages` lets through. */
export const pageCode = (): PageCode => code;
