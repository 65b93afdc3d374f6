/** The page's foot: what will be on the wire, and what the engine does. */

import { t } from "../../i18n.ts";
import { chip, el, setChip, setText } from "../../ui.ts";
import type { PacketGen } from "./parts.ts";
import type { PacketGenState } from "./records.ts";

/** `isBehind` tells whether the engine sends something else than the page shows. */
export function createStatusBar(
  { state }: PacketGen,
  summary: HTMLElement,
  isBehind: () => boolean,
): HTMLElement {
  const engine = chip("Stopped");
  engine.role = "status";
  const behind = el("span", { class: "behind", role: "status" });
  const sent = el("span", { class: "muted" });

  state.onChange((now, drawn) => {
    if (now.pushing !== drawn?.pushing || now.running !== drawn.running) drawEngine(now);
    setText(behind, isBehind() ? t("Changes wait for the next Start") : "");
    setText(sent, now.sent > 0 ? t("{n} frames sent", { n: now.sent.toLocaleString() }) : "");
  });

  function drawEngine({ pushing, running }: PacketGenState): void {
    if (pushing) setChip(engine, "Loading…");
    else if (running) setChip(engine, "Running", "ok");
    else setChip(engine, "Stopped");
  }

  return el(
    "div",
    { class: "card generator-status" },
    summary,
    el("span", { class: "spacer" }),
    el("div", { class: "engine" }, engine, sent, behind),
  );
}
