/** What a unit runs as, its restart, and the way back to the settings it came with. */

import { changeLine } from "../../changeline.ts";
import { capturesHere, stopCapture } from "../../diskcapture/control.ts";
import { t } from "../../i18n.ts";
import type { DeviceRecord, PageContext, PageSignal } from "../../types.ts";
import { card, cardTitle, el, type Option, progressBar, select, setText } from "../../ui.ts";
import { mayRestart } from "./restart.ts";
import { FW_LABEL, type Role, roleOf, switchOf, switchRole } from "./roleswitch.ts";

const REFUSED = "the device refused it";

const ROLES: readonly Option[] = Object.entries(FW_LABEL);

const SWITCH_BODY: Readonly<Record<Role, string>> = {
  generator:
    "Write the generator HW firmware {v} into the unit and restart it? It takes up to two minutes. The capture pages go until you switch back.",
  capture:
    "Write the capture HW firmware {v} into the unit and restart it? It takes up to two minutes.",
};

const ERASED =
  "Every setting saved in this unit goes back to its default: capture options, slicing, SPAN or inline, timestamping, PPS. What the device IS - its type and its MAC - is not touched. It restarts on the defaults; the link drops while it does.";

const CUT_OFF =
  "The network link through this Kelvane then stays down until SPAN mode is switched off again on the Ports page.";

export function createControl(context: PageContext, signal: PageSignal) {
  const id = context.deviceId();
  /** The role last put into the list: what the user picks there stays until the unit's changes. */
  let told: Role | null = null;

  const roles = select(ROLES, "capture", draw);
  roles.ariaLabel = t("HW firmware");
  const chosen = (): Role => (roles.value === "generator" ? "generator" : "capture");
  const change = el("button", {
    type: "button",
    class: "primary",
    text: "Switch",
    onclick: () => void act(askToSwitch),
  });
  const roleRow = el("div", { class: "role-row" }, roles, change);
  const bar = progressBar("Switch firmware");
  const words = el("div", { class: "subtitle selectable", role: "status" });
  /** How the last action went, which no reading of the unit empties. */
  const outcome = changeLine(signal);

  async function act(action: (unit: DeviceRecord) => Promise<void>): Promise<void> {
    const unit = context.device();
    if (!unit) return;
    outcome.say("");
    await action(unit);
    draw();
  }

  async function askToSwitch(unit: DeviceRecord): Promise<void> {
    const role = chosen();
    const [image] = (await kelvane.fwBundledList(unit.type, "fpga", role)) ?? [];
    if (!image) {
      outcome.say(t("no {role} bitstream is bundled for this unit", { role: t(role) }));
      return;
    }
    const agreed = await mayRestart(context, unit, {
      title: "Switch firmware",
      confirmLabel: "Switch",
      lines: (link) => [t(SWITCH_BODY[role], { v: image.version }), link],
    });
    if (!agreed) return;
    await switchRole(context, unit, role, image);
    told = null;
  }

  async function askToRestart(unit: DeviceRecord): Promise<void> {
    const agreed = await mayRestart(context, unit, {
      title: "Restart Device",
      confirmLabel: "Restart",
      lines: (link) => [link ?? t("The link drops while it reboots.")],
    });
    if (agreed) await restart(unit);
  }

  /** The unit may be gone before its answer is through. */
  async function restart(unit: DeviceRecord): Promise<void> {
    if (capturesHere(unit)) await stopCapture(unit); // or it would count as broken off
    const answer = await kelvane.restartDevice(id).catch(() => null);
    if (answer === false) outcome.failed(REFUSED);
  }

  async function askToErase(unit: DeviceRecord): Promise<void> {
    const agreed = await mayRestart(context, unit, {
      title: "Erase settings",
      confirmLabel: "Erase and restart",
      danger: true,
      lines: (link) => [t(ERASED), link && t(CUT_OFF)],
    });
    if (!agreed) return;
    if (await kelvane.eraseConfig(id).catch(() => null)) await restart(unit);
    else outcome.failed(REFUSED);
  }

  function draw(): void {
    const unit = context.device();
    roleRow.hidden = !unit?.tenG;
    const run = unit?.tenG ? switchOf(unit) : null;
    const busy = run?.busy === true;
    if (unit && !busy && roleOf(unit) !== told) {
      told = roleOf(unit);
      roles.value = told;
    }
    if (busy) roles.value = run.role;
    roles.disabled = busy;
    change.disabled = busy || !unit || chosen() === roleOf(unit);
    bar.hidden = !run || run.state === "done";
    bar.value = run?.pct ?? 0;
    bar.classList.toggle("bad", run?.state === "failed");
    setText(words, run?.text ?? "");
    words.hidden = !run?.text;
  }
  draw();

  return {
    root: card(
      cardTitle("DEVICE CONTROL"),
      roleRow,
      bar,
      words,
      el(
        "div",
        { class: "actions" },
        outcome,
        el("span", { class: "spacer" }),
        el("button", {
          type: "button",
          text: "Restart Device",
          onclick: () => void act(askToRestart),
        }),
        el("button", {
          type: "button",
          class: "danger",
          text: "Erase settings and restart",
          onclick: () => void act(askToErase),
        }),
      ),
    ),
    draw,
  };
}
