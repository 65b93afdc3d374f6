/** The head of a unit's view: its name, its links, and the one button that starts and stops it. */

import type { PortIndex } from "../../../core/shared/ports.ts";
import { captureFailure, capturesHere, isTurning } from "../diskcapture/control.ts";
import { t } from "../i18n.ts";
import { shortfalls } from "../requires.ts";
import type { DeviceRecord, GeneratorPage, Page, PortNews } from "../types.ts";
import { el, icon, portDuplex, portSpeed, setText, setTip, subtitle, unitName } from "../ui.ts";
import { renameDevice } from "./rename.ts";
import { isCapture, isGenerator, listedUnit, perLanguage, redraw, shell } from "./state.ts";

export const header = perLanguage(() => {
  const name = el("span", { class: "name" });
  const rename = el(
    "button",
    { type: "button", class: "icon-button", title: "Rename device" },
    icon("edit"),
  );
  rename.addEventListener("click", () => {
    const device = listedUnit(shell.deviceId);
    if (device && name.isConnected) renameDevice(device, name);
  });
  const model = subtitle("");
  const links = [linkChip(), linkChip()] as const;
  const run = runButton();
  const root = el(
    "header",
    { class: "device-header" },
    el("div", { class: "device-title" }, el("div", { class: "device-name" }, name, rename), model),
    el("span", { class: "spacer" }),
    links.map((chip) => chip.root),
    run.button,
  );
  return { root, name, model, links, run };
});

const WRITTEN = "Another program is writing its firmware: leave it plugged in.";
const TESTED = "Another program is running its self test.";

export function renderHeader(device: DeviceRecord): void {
  const { name, model, links, run } = header();
  setText(name, unitName(device));
  setTip(name, unitName(device));
  const refusal = refusalOf(device);
  const isTested = shell.lastReading.get(device.id)?.testedElsewhere;
  const elsewhere = device.updatedElsewhere ? t(WRITTEN) : isTested && t(TESTED);
  setText(model, elsewhere || refusal || device.model || device.name);
  model.classList.toggle("bad", !!refusal);
  const told = linksOf(shell.portNews.get(device.id));
  links.forEach((chip, place) => {
    chip.draw(told[place]);
  });
  run.draw(device);
}

interface Link {
  readonly name: string;
  readonly up: boolean;
  /** How fast, or empty. */
  readonly speed: string;
  /** The side that is down while the other is up: nothing passes. */
  readonly dead?: string;
}

/** An inline unit is one link; any other listens on two. */
function linksOf(news: PortNews | undefined): readonly Link[] {
  if (!news?.links) return [];
  const { a, b } = news.links;
  const speed = (port: PortIndex) =>
    [portSpeed(news, port), portDuplex(news, port)].filter(Boolean).join(" ");
  const [portA, portB] = [`${t("Port")} A`, `${t("Port")} B`];
  if (news.inline) {
    const dead = a === b ? undefined : a ? portB : portA;
    return [{ name: t("Link"), up: a || b, speed: speed(a ? 0 : 1), dead }];
  }
  return [
    { name: portA, up: a, speed: speed(0) },
    { name: portB, up: b, speed: speed(1) },
  ];
}

function linkChip() {
  const dot = el("span", { class: "dot" });
  const words = el("span");
  const root = el("span", { class: "link-chip", hidden: true }, dot, words);
  return {
    root,
    draw(link: Link | undefined) {
      root.hidden = !link;
      if (!link) return;
      const { name, up, speed, dead } = link;
      const parts = [name, up ? speed : t("down"), dead && `${dead} ${t("down")}`];
      setText(words, parts.filter(Boolean).join(" · "));
      dot.className = `dot ${!up ? "bad" : dead ? "warn" : "ok"}`;
      root.classList.toggle("down", !link.up);
    },
  };
}

const pagesOf = (id: number) => shell.pageCache.get(id)?.pages ?? [];

const engineOf = ({ id, fpgaKind }: DeviceRecord): GeneratorPage | undefined =>
  fpgaKind === "generator" ? pagesOf(id).find(isGenerator) : undefined;

/** Units whose start or stop the button has asked for and not heard of yet. */
const asked = new Set<number>();
/** Why the button could not start a unit, by the page that starts it and says so by itself. */
const refusals = new WeakMap<Page, string>();

function refusalOf(device: DeviceRecord): string | undefined {
  const engine = engineOf(device);
  const page = engine ?? pagesOf(device.id).find(isCapture);
  const refusal = page && page !== shell.current ? refusals.get(page) : undefined;
  if (engine) return engine.anyRunning() ? undefined : refusal;
  // Another start may have gone well since.
  return refusal && refusal === captureFailure(device) ? t(refusal) : undefined;
}

async function startOrStop(device: DeviceRecord): Promise<void> {
  const engine = engineOf(device);
  asked.add(device.id);
  redraw();
  try {
    if (engine) await driveEngine(engine);
    else if (device.fpgaKind !== "generator") await driveCapture(device);
  } finally {
    asked.delete(device.id);
    redraw();
  }
}

async function driveCapture(device: DeviceRecord): Promise<void> {
  const page = pagesOf(device.id).find(isCapture);
  if (!page) return;
  await page.toggleCapture();
  refusals.set(page, captureFailure(device) ?? "");
}

async function driveEngine(engine: GeneratorPage): Promise<void> {
  refusals.delete(engine);
  const refusal = await (engine.anyRunning() ? engine.stopAll() : engine.startAll());
  if (refusal) refusals.set(engine, refusal);
}

const CAPTURE_WORDS = ["Start Capture", "Stop Capture"] as const;
const GENERATOR_WORDS = ["Start Generator", "Stop Generator"] as const;

/** Refuses by its look and its action, not by `disabled`, which would take the focus away. */
function runButton() {
  const [play, stop] = [icon("play"), icon("stop")];
  const word = el("span");
  const button = el("button", { type: "button", class: "capture-button" }, play, stop, word);
  button.addEventListener("click", () => {
    const device = listedUnit(shell.deviceId);
    if (device && button.ariaDisabled !== "true") void startOrStop(device);
  });
  return {
    button,
    draw(device: DeviceRecord) {
      const generator = device.fpgaKind === "generator";
      const running = generator ? !!engineOf(device)?.anyRunning() : capturesHere(device);
      setText(word, t((generator ? GENERATOR_WORDS : CAPTURE_WORDS)[running ? 1 : 0]));
      play.hidden = running;
      stop.hidden = !running;
      button.classList.toggle("running", running);

      const behind = shortfalls(device).length > 0;
      const busy = asked.has(device.id) || isTurning(device);
      const written = !!device.updatedElsewhere;
      button.ariaDisabled = String(shell.locked || written || behind || busy);
      const why = behind ? "Update the device first: see the Device page." : "";
      setTip(button, t(written ? WRITTEN : why));
    },
  };
}

let asking = false;

/** A generator can end by itself, so the unit is asked whether it still runs. */
export async function followEngine(): Promise<void> {
  const device = listedUnit(shell.deviceId);
  const engine = device && engineOf(device);
  if (!engine || asking) return;
  asking = true;
  try {
    await engine.syncRunning();
    redraw();
  } finally {
    asking = false;
  }
}
