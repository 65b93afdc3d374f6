/** How the ports of a copper or single-pair unit run, and what their PHYs made of it. */

import type { PortIndex } from "../../../core/shared/ports.ts";
import { changeLine } from "../changeline.ts";
import { t } from "../i18n.ts";
import { has, isSpe, OPT } from "../opts.ts";
import { pause } from "../pause.ts";
import type { DeviceRecord, Page, PageContext, PageSignal } from "../types.ts";
import { el, row, saveButton, sectionTitle } from "../ui.ts";
import { whileShown } from "../whileshown.ts";
import { createCopperPorts } from "./netports/copper.ts";
import { createLinkMode } from "./netports/linkmode.ts";
import type { Medium } from "./netports/medium.ts";
import { createSinglePairPorts } from "./netports/singlepair.ts";
import { createSpeeds } from "./netports/speeds.ts";
import { createStatusCards } from "./netports/statuscards.ts";

const STATUS_EVERY_MS = 1000;
/** A cable test takes ten seconds. */
const LONGEST_TEST_MS = 20_000;
const LOOK_MS = 250;

const available = (device: DeviceRecord | null) =>
  has(device, OPT.SPAN_MODE) && !has(device, OPT.SFP);

/**
 * The parts need each other, so the order of creation counts. `link` takes `save.dirty` at once,
 * `speeds` takes `link.tookSpeeds`, and `medium` takes `speeds.change`. What points the other way,
 * such as `medium.arrange`, is wrapped in an arrow function and must not be called before `medium`
 * exists, or it throws.
 */
export function createNetPorts(context: PageContext): Page {
  const id = context.deviceId();
  const device = context.device();
  const singlePair = isSpe(device);
  const signal: PageSignal = { busy: false, alert: false, good: false };
  const line = changeLine(signal);

  const save = saveButton("Save to device", async () => {
    const kept = await link.keep();
    line.answered(kept);
    return kept;
  });
  const link = createLinkMode(context, {
    arrange: (inline) => medium.arrange(inline),
    light: save.dirty,
    answered: line.answered,
  });
  const speeds = createSpeeds(id, {
    line,
    show: (ports) => medium.show(ports),
    written: link.tookSpeeds,
  });
  const medium: Medium = singlePair
    ? createSinglePairPorts(id, line.answered, speeds.change)
    : createCopperPorts(id, link, speeds.change);
  const status = createStatusCards();

  const root = el(
    "div",
    { class: "page netports" },
    sectionTitle("Ports Control"),
    row(link.root, medium.cards),
    el(
      "div",
      { class: "actions" },
      save,
      el("button", { type: "button", text: "Default", onclick: applyDefaults }),
      line,
    ),
    sectionTitle("Port Status"),
    status.root,
  );
  const refresh = whileShown(root, STATUS_EVERY_MS, () =>
    medium.readStatus((...told) => {
      // Asked at each draw and not just before reading: a test may begin while the unit is still
      // answering, and that answer is then dropped.
      if (!cableTestRuns) status.renderStatus(...told);
    }),
  );

  /** What a PHY tells meanwhile means nothing. */
  let cableTestRuns = false;
  // During a cable test this resolves at once, with nothing read.
  const readStatus = async () => cableTestRuns || refresh.now();

  async function cableTestEnded(): Promise<void> {
    const givenUp = performance.now() + LONGEST_TEST_MS;
    // Only `onSample` changes the flag, so the loop must give way between looks. If no sample ever
    // ends the test, it gives up after 20 s, about 80 looks.
    while (cableTestRuns && performance.now() < givenUp) await pause(LOOK_MS);
  }

  function applyDefaults(): void {
    // One edit covers both ports. Settings that the defaults do not name keep their values.
    void speeds.change((ports) => {
      for (const port of ports) Object.assign(port, medium.defaults);
    });
  }

  function mount(): void {
    void link.load();
    void speeds.read();
    void readStatus();
  }
  if (available(device)) mount(); // whoever opens the page finds it filled

  return {
    title: "Ports",
    root,
    signal,
    available,
    mount,

    onSample(reading) {
      // Kept so that the cards are taken back once, as a test begins, and not again with every
      // sample during it.
      const ranBefore = cableTestRuns;
      cableTestRuns = reading.cableTestRunning === true;
      // the test had begun when the PHY was last asked
      if (cableTestRuns && !ranBefore) status.takeBack();
      // The flag is updated above this return, so it stays right while the page is not in the
      // document; `cableTestEnded` relies on that.
      if (!root.isConnected || reading.selfTest) return;
      link.follow(reading.block);
      // Tried again with each sample until the speeds have been read.
      if (!speeds.current()) void speeds.read();
      if (!cableTestRuns) refresh.withReading(reading);
    },

    async report() {
      // The link mode must be known first, since `isInline` decides below whether one link or two
      // ports are reported.
      await link.load();
      await speeds.read();
      await cableTestEnded(); // what was told before may be old, or nothing
      await readStatus();
      const port = (p: PortIndex) => [p, `${t("Port")} ${"AB"[p]}`] as const;
      // Inline, the copper ports are one link and port 0 speaks for both. Single-pair ports are
      // told apart in either mode.
      const oneLink = !singlePair && link.isInline();
      const names = oneLink ? [[0, t("Link")] as const] : [port(0), port(1)];
      return [
        link.report(),
        ...names.flatMap(([p, name]) => {
          const told = speeds.current()?.[p];
          return [told ? medium.report(name, told) : null, ...status.report(p, name)];
        }),
      ];
    },
  };
}
