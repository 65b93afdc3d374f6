/** The eye of the signal that each SFP port receives, measured by the receiver while traffic goes on. */

import { t } from "../i18n.ts";
import { has, notGenerator, OPT } from "../opts.ts";
import type { DeviceRecord, Page, PageContext, PageSignal } from "../types.ts";
import { confirmDialog, el, help, row, sectionTitle, themeColors, unitName } from "../ui.ts";
import { whileShown } from "../whileshown.ts";
import { analyse } from "./linkscope/analysis.ts";
import { createCard, type PortCard } from "./linkscope/card.ts";
import { clearDeep, finishJitter, restoreJitter, showDeep } from "./linkscope/deepresult.ts";
import { findings } from "./linkscope/findings.ts";
import { hostScan } from "./linkscope/hostsweep.ts";
import { refreshBaseBtn, showInterpretation, toggleBaseline } from "./linkscope/interpret.ts";
import { deepPlan } from "./linkscope/ladder.ts";
import { createModulePoll } from "./linkscope/modules.ts";
import { healUnit, startPump } from "./linkscope/pump.ts";
import { beginScan, isRefused, stopScan } from "./linkscope/session.ts";
import {
  FPGA,
  fpgaOf,
  type ScanKind,
  type ScopePort,
  scopeOf,
  takeReading,
} from "./linkscope/state.ts";

const FIRST_FPGA = 394;
const POLL_MS = 1000;
const TICK_MS = 100;

const HELP =
  "Link Scope qualifies each optical link from the inside: the receiver measures the signal it gets, and the measurements are extrapolated to the error rate the link would show over hours of traffic. Quick scan gives the picture and the margins in a few seconds. Deep scan measures longer and gives the error rate, the jitter and its likely cause.";

const DROPS_LINK =
  "Two devices have their network link through {unit}. The first scan of port {port} since the unit started takes it down for some 4 seconds.";

/**
 * A unit that tells no bitstream counts as 0 and does not get the page.
 */
const available = (device: DeviceRecord): boolean =>
  has(device, OPT.SFP) && (device.fpga ?? 0) >= FIRST_FPGA && notGenerator(device);

/**
 * Draws the scans of both ports and starts them. What is known of a scan lives in the scope, not
 * here: the cards only show it, and the scanning code reaches them through `scope.view`. A scan
 * can therefore outlast the page that started it, and leaving the page stops only the chart's
 * timer.
 */
export function createLinkScope(context: PageContext): Page {
  const scope = scopeOf(context);
  // One object for the life of the page. It is handed out once and then changed in place.
  const signal: PageSignal = { busy: false, alert: false, good: false };
  const cards = [createPortCard(scope.ports[0]), createPortCard(scope.ports[1])] as const;
  // Relies on a port's index being its place in `scope.ports`, because the cards are created in
  // that order.
  const cardOf = ({ index }: ScopePort) => cards[index];
  const pollModules = createModulePoll(scope, (port) => cardOf(port).showPower());
  let ticking = 0;

  const root = el(
    "div",
    { class: "page linkscope" },
    el("div", { class: "scope-heading" }, sectionTitle("Link Scope"), help(HELP)),
    row(cards.map(({ card }) => card)),
  );
  const modules = whileShown(root, POLL_MS, pollModules);

  function createPortCard(port: ScopePort): PortCard {
    const card: PortCard = createCard(scope, port, {
      // The port's continuous setting is read at the click, not when the card is made.
      quick: () => start(port, port.continuous ? "continuous" : "quick"),
      deep: () => start(port, "deep"),
      stop: () => stopScan(scope, port),
      reference: () => toggleBaseline(port, card),
    });
    return card;
  }

  function start(port: ScopePort, kind: ScanKind): void {
    if (isRefused(scope, port)) return;
    // Only a deep scan gets a plan of steps; the others start with an empty one. The scan is begun
    // before its runner starts: the host's own sweep on bitstreams below FPGA.SEQUENCER, the pump
    // from there on. Neither is awaited, so the click returns at once.
    beginScan(scope, port, kind, kind === "deep" ? deepPlan(scope, port) : []);
    void (fpgaOf(scope) < FPGA.SEQUENCER ? hostScan(scope, port) : startPump(scope));
  }

  /** Shows all that is known of a port: a new page goes on where the last one was. */
  function showAll(port: ScopePort): void {
    const card = cardOf(port);
    // The unfinished eye of a running scan goes before the last complete one.
    card.eye.show(port.partial ?? port.lastEye);
    showDeep(port, card);
    showInterpretation(port, card);
    refreshBaseBtn(port, card);
    card.refresh();
  }

  function showSignal(): void {
    // A finished scan keeps the page marked as busy until the page is in the document. While
    // another port still scans, that reason is the one told.
    if (root.isConnected) scope.doneUnseen = false;
    const scanning = scope.ports.some(({ scan }) => scan);
    signal.busy = scanning || scope.doneUnseen;
    signal.busyWhy = scanning ? "eye scan running" : "a scan has finished";
  }

  // Set before the ports are drawn and the unit is healed below.
  scope.view = {
    isShown: () => root.isConnected,

    mayDropLink: ({ letter }) =>
      confirmDialog({
        title: "Interrupt the network link?",
        body: t(DROPS_LINK, { port: letter, unit: unitName(scope.unit() ?? {}) }),
        confirmLabel: "Scan",
        late: true,
      }),

    refresh(port) {
      const card = cardOf(port);
      card.refresh();
      if (port.partial) card.eye.show(port.partial);
      // Without a running scan the eye is restored, and this comes last so that it follows any
      // partial eye just drawn.
      if (!port.scan) card.eye.restore();
    },

    clear(port) {
      const card = cardOf(port);
      clearDeep(port, card);
      showInterpretation(port, card);
      card.eye.clear();
    },

    showEye(port, eye) {
      const card = cardOf(port);
      // The eye and its analysis are stored first, because the interpretation and the reference
      // button are handed the port, not the eye.
      port.lastEye = eye;
      port.last = analyse(eye);
      card.eye.show(eye);
      showInterpretation(port, card);
      refreshBaseBtn(port, card);
    },

    fit(port, points) {
      const wrong = finishJitter(port, cardOf(port), points);
      // Null means that the fit succeeded; anything else is what went wrong. A later failure does
      // not take back an earlier success.
      port.deepThisSession ||= wrong === null;
      return wrong;
    },
  };
  scope.ports.forEach(showAll);
  const unit = context.device();
  // The unit is healed at once: a user may capture without ever opening this page.
  if (unit && available(unit)) void healUnit(scope);

  return {
    title: "Link Scope",
    root,
    signal,
    available,

    mount() {
      for (const port of scope.ports) {
        // Jitter is restored only where a deep scan was fitted in this session, and not while a
        // new scan runs on the port.
        if (port.deepThisSession && !port.scan) restoreJitter(port, cardOf(port));
      }
      // Ten ticks a second, skipping a chart whose canvas is hidden.
      ticking = window.setInterval(() => {
        for (const { rxChart } of cards) if (!rxChart.canvas.hidden) rxChart.tick();
      }, TICK_MS);
      // Asks for the modules at once instead of waiting for the first poll.
      void modules.now();
      void healUnit(scope);
    },

    unmount: () => clearInterval(ticking),

    onSample(reading) {
      // The reading goes into the scope before the cards are refreshed from it. The page's signal
      // is also renewed only here, so a scan's end shows there with the next reading.
      takeReading(scope, reading);
      for (const port of scope.ports) {
        cardOf(port).refresh();
        refreshBaseBtn(port, cardOf(port)); // before a scan, the port's speed chooses the reference
      }
      showSignal();
      modules.withReading(reading);
    },

    onTheme() {
      // What is already drawn does not follow the theme: three drawings are drawn again, and the
      // chart is given the new colours.
      for (const { eye, quality, bathtub, rxChart } of cards) {
        for (const drawing of [eye, quality, bathtub]) drawing.draw();
        rxChart.setTheme(themeColors());
      }
    },

    async report() {
      // A failed poll is ignored, so the report is still made from what is known. The
      // interpretations are renewed before the findings are taken from the cards.
      await modules.now().catch(() => {}); // errors may have come since the page was left
      for (const port of scope.ports) showInterpretation(port, cardOf(port));
      return scope.ports.flatMap((port) => findings(port, cardOf(port)));
    },
  };
}
