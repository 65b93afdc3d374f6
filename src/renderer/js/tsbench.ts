/**
 * The stability bench: starts and ends the run that measures a unit's timestamps, and draws where it
 * stands. The run belongs to the device host and goes on whether or not anybody looks.
 */

import { messageOf } from "../../core/shared/failure.ts";
import type { StabilitySnapshot } from "../../core/shared/stability.ts";
import { t } from "./i18n.ts";
import { readStored, writeStored } from "./storage.ts";
import { createInterface, type InterfaceCards, SPANS } from "./tsbench/frames.ts";
import { benchCard } from "./tsbench/histogram.ts";
import { createRequest } from "./tsbench/request.ts";
import { createClock, createPhases, createSignals } from "./tsbench/signals.ts";
import { createSyncControl } from "./tsbench/synccontrol.ts";
import type { PageContext } from "./types.ts";
import {
  cardTitle,
  chip,
  el,
  foldableCard,
  help,
  messageLine,
  subtitle,
  themeColors,
  unitKey,
} from "./ui.ts";

export { canBench } from "./tsbench/request.ts";

/** How many bins a histogram should have. */
const BINS = 31;
const SPAN_KEY = "tsbench.arrivalSpan";
const USUAL_SPAN = 600;

export interface StabilityCard {
  /** For the page to place among its own cards; those of each interface come between them later. */
  readonly nodes: readonly HTMLElement[];
  mount(): void;
  poll(): Promise<void>;
  theme(): void;
}

function storedSpan(): number {
  const stored = Number(readStored(SPAN_KEY));
  return SPANS.some(([seconds]) => seconds === stored) ? stored : USUAL_SPAN;
}

/** The units with a run that was seen and has not ended. One that was gone returns to a new card. */
const runs = new Set<string>();

export function createStabilityCard(context: PageContext): StabilityCard {
  const id = context.deviceId();
  const unit = context.device();
  const key = unit ? unitKey(unit) : "";
  const interfaces = new Map<number, InterfaceCards>();
  let running = false;
  /** A run is being started or ended. */
  let busy = false;
  let polling = false;
  let arrivalSpan = storedSpan();

  const request = createRequest(context);
  const message = messageLine();
  const status = el("span", { class: "bench-status" });
  const startButton = button("Start", start);
  const stopButton = button("Stop", async () => render(await kelvane.tsmonStop(id, BINS)));
  const resetButton = button("Reset", async () => render(await kelvane.tsmonReset(id, BINS)));
  startButton.classList.add("primary");
  const controls = foldableCard(
    [
      cardTitle("TIMESTAMP STABILITY"),
      status,
      el("span", { class: "spacer" }),
      startButton,
      stopButton,
    ],
    subtitle(
      "A continuous measurement: a generator sends evenly spaced frames that this unit stamps, and the unit latches its timestamp at every host tick and every GPS PPS. Each quantity is drawn as a histogram with the normal curve fitted over it.",
    ),
    request.rows,
    el("div", { class: "actions" }, resetButton, message),
  );

  const sync = createSyncControl(id, (why) => message.say(t(why), "bad"));
  const signals = createSignals();
  const signalCard = benchCard(
    [
      cardTitle("PPS SIGNALS"),
      help(
        "Every second reference the unit sees, on its own timestamp scale, and the offset between each pair of them measured on the same second. The one the timestamps are synchronized to is marked.",
      ),
      el("span", { class: "spacer" }),
      ...sync.nodes,
    ],
    ...signals.tables,
  );
  const clock = createClock();
  const phases = createPhases();

  /** A button whose work is about the run: none of them can be pressed meanwhile. */
  function button(text: string, work: () => Promise<void>): HTMLButtonElement {
    const made = el("button", { type: "button", text });
    made.addEventListener("click", async () => {
      const focused = document.activeElement === made;
      busy = true;
      enable();
      try {
        await work();
      } catch (failure) {
        message.say(messageOf(failure), "bad");
      }
      busy = false;
      enable();
      if (focused && document.activeElement === document.body) {
        const next = made.disabled ? (running ? stopButton : startButton) : made;
        next.focus();
      }
    });
    return made;
  }

  function enable(): void {
    startButton.disabled = busy || running;
    stopButton.disabled = busy || !running;
    resetButton.disabled = busy || !running;
  }

  async function start(): Promise<void> {
    message.say(t("starting…"));
    for (const { roots, charts } of interfaces.values()) {
      for (const chart of charts) chart.destroy();
      for (const root of roots) root.remove();
    }
    interfaces.clear();
    const answer = await kelvane.tsmonStart(id, request.read(), BINS);
    if (answer && "running" in answer) {
      render(answer);
      return;
    }
    render(null);
    message.say(t(answer?.error ?? "The device did not answer."), "bad");
  }

  async function poll(): Promise<void> {
    if (polling || !controls.isConnected) return;
    polling = true;
    request.followUnits();
    try {
      let told: StabilitySnapshot | null;
      let span: number;
      do {
        span = arrivalSpan;
        told = await kelvane.tsmonGet(id, BINS, span);
      } while (span !== arrivalSpan); // its figures would stand under the new one's name
      // What was asked before a start would bring the last run's cards back.
      if (!busy && context.device() && (told || runs.has(key))) {
        render(told);
        if (!told) message.say(t(LOST), "bad");
      }
      sync.show(await kelvane.syncGet(id));
    } catch {
      // the next reading asks again
    }
    polling = false;
  }

  function showState(told: StabilitySnapshot | null): void {
    running = told?.running ?? false;
    enable();
    status.replaceChildren(...chipsOf(told));
  }

  /** Without a snapshot there is no run, and the figures of the last one stay. */
  function render(told: StabilitySnapshot | null): void {
    showState(told);
    if (running) runs.add(key);
    else runs.delete(key);
    if (!told) return;
    if (told.error) message.say(t(told.error), "bad");
    else message.say(told.latches ? "" : t(NO_LATCHES));
    for (const frames of told.frames) cardsOf(frames.iface).draw(frames);
    signals.draw(told);
    clock.draw(told);
    phases.draw(told);
  }

  function cardsOf(iface: number): InterfaceCards {
    const known = interfaces.get(iface);
    if (known) return known;
    const made = createInterface(iface, arrivalSpan, setSpan);
    interfaces.set(iface, made);
    signalCard.before(...made.roots);
    return made;
  }

  /** The monitor tells one span at a time, so all interfaces show the same. */
  function setSpan(seconds: number): void {
    arrivalSpan = seconds;
    writeStored(SPAN_KEY, String(seconds));
    for (const { showSpan } of interfaces.values()) showSpan(seconds);
    void poll();
  }

  showState(null);
  return {
    nodes: [controls, signalCard, clock.root, phases.root],
    mount(): void {
      request.chooseGenerator();
      void poll();
    },
    poll,
    theme(): void {
      const colours = themeColors();
      const perInterface = [...interfaces.values()].flatMap(({ charts }) => charts);
      for (const chart of [clock.chart, ...phases.charts, ...perInterface]) {
        chart.setTheme(colours);
      }
    },
  };
}

const LOST = "The run was lost: the unit or the device host was gone for a moment.";
const NO_LATCHES =
  "The host tick and PPS latches need HW firmware 0484 or later; only the frame spacing is measured.";

function chipsOf(told: StabilitySnapshot | null): HTMLElement[] {
  if (!told) return [chip("stopped")];
  const { running, seconds, source } = told;
  return [
    running ? chip(`${t("running")} ${Math.round(seconds)} s`, "ok") : chip("stopped"),
    ...(source.gpsTakeover ? [chip("a PPS took over from NTP mode", "ok")] : []),
    source.locked ? chip("oscillator locked", "ok") : chip("oscillator not locked", "bad"),
  ];
}
