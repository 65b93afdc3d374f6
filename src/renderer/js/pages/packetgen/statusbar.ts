/** The page's foot: what will be on the wire, and what the engine does. */

import { t } from "../../i18n.ts";
import { chip, el, setChip, setText } from "../../ui.ts";
import type { PacketGen } from "./parts.ts";
import type { PacketGenState } from "./records.ts";

export function createStatusBar({ state }: PacketGen, summary: HTMLElement): HTMLElement {
  const engine = chip("Stopped");
  engine.role = "status";
  const sent = el("span", { class: "muted" });

  state.onChange((now, drawn) => {
    if (now.pushing !== drawn?.pushing || now.running !== drawn.running) drawEngine(now);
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
    engine,
    sent,
  );
}
