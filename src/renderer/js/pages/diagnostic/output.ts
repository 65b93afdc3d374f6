/**
 * What the page's actions have to tell: one line for all of them. None asks whether it is meant, as
 * a bench repeats them many times over; what an action destroys stands in its tooltip.
 */

import type { Refused } from "../../../../core/shared/bridge.ts";
import { messageOf } from "../../../../core/shared/failure.ts";
import { t } from "../../i18n.ts";
import { type ChipKind, card, el, messageLine } from "../../ui.ts";

/** Words that are ready to be shown. */
export type Outcome = string | Refused;

export type Output = ReturnType<typeof createOutput>;

export function createOutput() {
  const line = messageLine();
  const root = card(line);
  root.classList.add("diagnostic-output");
  root.hidden = true;

  function say(text: string, kind?: ChipKind): void {
    root.hidden = false;
    line.say(text, kind);
  }

  async function run(work: () => Promise<Outcome>): Promise<void> {
    say(t("working…"));
    const outcome = await work().catch((failure) => ({ error: messageOf(failure) }));
    if (typeof outcome === "string") say(outcome, "ok");
    else say(outcome.error, "bad");
  }

  return {
    root,
    say,
    action: (label: string, title: string, work: () => Promise<Outcome>) =>
      el("button", { type: "button", text: label, title, onclick: () => void run(work) }),
  };
}

/** The outcome of a call that answers whether it was done. */
export async function asked(call: Promise<boolean | null>, done: string): Promise<Outcome> {
  return (await call) === true ? t(done) : { error: t("the device refused it") };
}

export const failedWith = (code: number | null): Refused => ({
  error: t("failed, code {n}", { n: code }),
});
