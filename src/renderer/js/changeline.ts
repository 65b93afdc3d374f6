/** Where a page tells what became of a change: on the rail, too, while the page is not shown. */

import { t } from "./i18n.ts";
import type { PageSignal } from "./types.ts";
import { type MessageLine, messageLine } from "./ui.ts";

export interface ChangeLine extends MessageLine {
  answered(taken: boolean): void;
  /** In English. */
  failed(why: string): void;
}

export function changeLine(signal: PageSignal): ChangeLine {
  const line = messageLine();
  function failed(why: string): void {
    line.say(t(why), "bad");
    if (!line.isConnected) Object.assign(signal, { alert: true, alertWhy: why });
  }
  return Object.assign(line, {
    failed,
    answered(taken: boolean) {
      if (taken) line.say("");
      else failed("The device refused the change.");
    },
  });
}
