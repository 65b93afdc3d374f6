/** What is true of a unit right now; each card leads to the page that acts on what it shows. */

import type { PortIndex } from "../../../core/shared/ports.ts";
import type { CaptureStatus, Reading } from "../../../core/shared/reading.ts";
import { fpgaText } from "../../../core/shared/versions.ts";
import { shortNumber } from "../chart/numbers.ts";
import { t } from "../i18n.ts";
import { facts, note, table } from "../report/blocks.ts";
import type { Page, PageContext } from "../types.ts";
import { bytesText } from "../ui/figures.ts";
import {
  card,
  cardTitle,
  el,
  kpi,
  portSpeed,
  row,
  sectionTitle,
  setText,
  subtitle,
} from "../ui.ts";
import { duration } from "./dashboard/duration.ts";
import { Engine } from "./dashboard/engine.ts";

const SHAPE_EVERY_MS = 5000;
const ENGINE_EVERY_MS = 1000;

/** A link's words, and the page it opens. */
type Lead = readonly [text: string, page: string];
const PORTS: Lead = ["Open Ports ›", "Ports"];
const CAPTURE: Lead = ["Open Capture ›", "Capture"];
const GENERATOR: Lead = ["Open Packet Generator ›", "Packet Generator"];

/**
 * Figures come in two ways. Each reading brings links, capture and identity through `onSample`,
 * while the port mode and the generator's counts are asked for, at intervals while the page is in
 * the document and once more for a report. `showShape` decides which cards are seen.
 */
export function createDashboard(context: PageContext): Page {
  const id = context.deviceId();
  const engine = new Engine();
  // Until a reading or an answer says otherwise, the unit is taken not to be inline and shows a
  // card for each port.
  let inline = false;
  // Kept from reading to reading, since not every one carries a capture status.
  let capture: CaptureStatus | null = null;
  let last: Reading | null = null;
  let shapeAskedAt = 0;
  let engineAskedAt = 0;

  function leadingCard(title: string, value: string, caption: string, leadsTo: Lead) {
    const [figure, words] = [kpi(value), subtitle(caption)];
    const [text, page] = leadsTo;
    const open = () => context.openPage(page);
    const link = el("button", { type: "button", class: "link", text, onclick: open });
    const root = card(cardTitle(title), figure, words, link);
    // Both texts are expected in their final, translated form. `warns` has to be given each time:
    // left out, it takes an earlier warning away.
    const show = (now: string, below: string, warns = false) => {
      setText(figure, now);
      setText(words, below);
      words.classList.toggle("warn", warns);
    };
    // Looked up at each mount, not once at creation, so the link follows the pages that the unit
    // has at that time.
    const mount = () => {
      link.hidden = !context.hasPage(page);
    };
    return { root, mount, show };
  }

  const identity = el("div", { class: "unit-line selectable" });
  const ports = [
    leadingCard("PORT A", "-", "no link", PORTS),
    leadingCard("PORT B", "-", "no link", PORTS),
  ] as const;
  const through = leadingCard("LINK", "-", "no link", PORTS);
  const disk = leadingCard("CAPTURE", "—", "not capturing", CAPTURE);
  const sender = leadingCard("GENERATOR", "0", "packets generated", GENERATOR);
  const cards = [...ports, through, disk, sender];

  // A function, not a constant: the device may be null or have another kind by the next call.
  const generates = () => context.device()?.fpgaKind === "generator";

  // Either the two port cards or the single link card is seen, and either the capture or the
  // generator card.
  function showShape(): void {
    for (const port of ports) port.root.hidden = inline;
    through.root.hidden = !inline;
    disk.root.hidden = generates();
    sender.root.hidden = !generates();
  }
  // Called once right away, or all cards would be in sight until the first answer.
  showShape();

  async function askShape(): Promise<void> {
    const features = await kelvane.featuresGet(id);
    // No answer leaves the mode as it was; an answer with any value but 1 means not inline.
    if (features) inline = features.InlineMode === 1;
    showShape();
  }

  async function askEngine(): Promise<void> {
    const answer = await kelvane.pktgenStatus(id, 0);
    if (!answer) return;
    engine.take(answer, performance.now());
    const { running, sent, rate } = engine;
    const doing = running ? "packets generated — running" : "packets generated — stopped";
    // Null while the engine has no rate to give; the caption then says whether the generator is
    // running or stopped.
    const pace = rate === null ? null : { r: shortNumber(Math.round(rate)) };
    const caption = pace ? t("packets generated — {r} packets/s", pace) : t(doing);
    sender.show(sent.toLocaleString(), caption);
  }

  async function ask(): Promise<void> {
    // Awaited one after the other, so that `report` finds both the mode and the generator's
    // figures up to date.
    await askShape();
    if (generates()) await askEngine();
  }

  /** What is said of the capture while the Manager has none. */
  const idleText = () => {
    const unit = context.device();
    return unit?.elsewhere || unit?.mirrored ? "Capturing elsewhere" : "not capturing";
  };
  // Missing links count as down.
  const isUp = (p: PortIndex) => !!context.ports().links?.[p === 0 ? "a" : "b"];
  const linkText = (p: PortIndex) => t(isUp(p) ? "link up" : "no link");
  // Three cases: down, up with a known speed, and up with a speed not known, which gets a dash.
  const speedText = (p: PortIndex) =>
    isUp(p) ? (portSpeed(context.ports(), p) ?? "—") : t("down");

  function showLinks({ linkClock }: Reading): void {
    const { links } = context.ports();
    // Without links the cards keep what they showed last.
    if (!links) return;
    ports[0].show(speedText(0), linkText(0));
    ports[1].show(speedText(1), linkText(1));
    // A port with no up time, or one of zero, is left out below, and the shortest of the rest is
    // taken: ports up for 90000 and 40000 ms give 40000.
    const clocks = linkClock ?? [];
    // what passes both ports has passed since the later one came up
    const [since] = clocks.flatMap(({ upMs }) => upMs || []).sort((a, b) => a - b);
    // The longer of the two outages: 2000 and 5000 ms give 5000. The leading 0 is needed because
    // `Math.max` of nothing is -Infinity.
    const outage = Math.max(0, ...clocks.map(({ lastDownMs }) => lastDownMs));
    const times = { up: duration(since), down: duration(outage) };
    const up = links.a || links.b;
    const caption = up ? t("link up {up} — last down {down}", times) : t("no link");
    // With A up and B down the card shows A's speed, puts "Port B down — " before the caption and
    // marks it as a warning. With both down there is no such prefix, only "no link".
    const half = links.a !== links.b; // nothing passes
    const dead = half ? `${t("Port")} ${links.a ? "B" : "A"} ${t("down")} — ` : "";
    through.show(speedText(links.a ? 0 : 1), dead + caption, half);
  }

  function showIdentity(): void {
    const device = context.device();
    if (!device) return;
    const { name, firmware, fpga, driver } = device;
    // Versions that are not known become "?", so the line keeps its form.
    const versions = {
      name,
      fw: firmware ?? "?",
      fpga: fpga === null ? "?" : fpgaText(fpga),
      drv: driver ?? "?",
    };
    const line = "{name} — SW firmware {fw}, HW firmware {fpga}, driver {drv}";
    setText(identity, t(line, versions));
  }

  function askInTurn(): void {
    const now = performance.now();
    if (now - shapeAskedAt > SHAPE_EVERY_MS) {
      // Stamped when asking, not when the answer comes, so a slow answer does not make each sample
      // ask again. After a question at 12000 ms, a sample at 17000 asks nothing and one at 17001
      // does.
      shapeAskedAt = now;
      void askShape();
    }
    // Has its own clock, as counts move faster than the mode, and is passed over for units that
    // capture.
    if (generates() && now - engineAskedAt > ENGINE_EVERY_MS) {
      engineAskedAt = now;
      void askEngine();
    }
  }

  const root = el(
    "div",
    { class: "page dashboard" },
    sectionTitle("Overview"),
    card(identity),
    row(cards.map((each) => each.root)),
  );

  return {
    title: "Dashboard",
    root,
    available: () => true,

    mount() {
      for (const each of cards) each.mount();
      void ask();
    },

    onSample(reading) {
      // Readings from a self-test are left out entirely; they do not become `last` either.
      if (reading.selfTest) return;
      last = reading;
      // A reading that tells the mode takes effect at once, ahead of the next `askShape`.
      if (reading.inline !== undefined && reading.inline !== inline) {
        inline = reading.inline;
        showShape();
      }
      if (reading.capture) capture = reading.capture;
      showIdentity();
      showLinks(reading);
      if (capture?.running) disk.show(bytesText(capture.bytesWritten), t("written to file"));
      else disk.show("—", t(idleText()));
      // The texts above are kept up to date even out of sight, but the unit is asked only while
      // the page is in the document.
      if (root.isConnected) askInTurn();
    },

    async report() {
      if (!last) return [note(t("No reading yet."))];
      await ask(); // the page may never have been shown
      const written = { n: bytesText(capture?.bytesWritten ?? 0) };
      // Null when nothing is being recorded here; the report then falls back to `idleText`.
      const recording = capture?.running ? t("recording, {n} written", written) : null;
      const clock = last.linkClock;
      // A port that has had no outage gets a dash, not a duration of zero. The same goes for both
      // times when the last reading had no link clock.
      const port = (p: PortIndex) => [
        `${t("Port")} ${"AB"[p]}`,
        speedText(p),
        linkText(p),
        clock ? duration(clock[p].upMs) : "—",
        clock?.[p].lastDownMs ? duration(clock[p].lastDownMs) : "—",
      ];
      return [
        facts(t("Unit"), [
          [t("Model"), context.device()?.name ?? "—"],
          [t("Mode"), generates() ? t("generator") : inline ? t("inline") : "SPAN"],
          !generates() && [t("Capture"), recording ?? t(idleText())],
        ]),
        table(
          t("Links"),
          ["", t("Speed"), t("State"), t("Up for"), t("Last outage")],
          [port(0), port(1)],
        ),
        generates()
          ? facts(t("Generator"), [
              [t("State"), t(engine.running ? "running" : "stopped")],
              [t("Packets generated"), engine.sent.toLocaleString()],
            ])
          : null,
      ];
    },
  };
}
