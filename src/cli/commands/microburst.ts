import { noteDetector } from "../../core/detectornotes.ts";
import { binLabels } from "../../core/shared/detectorclock.ts";
import type { BurstEvent, SenderRow } from "../../core/shared/microburst.ts";
import type { PortIndex } from "../../core/shared/ports.ts";
import { RESULT } from "../../core/shared/results.ts";
import { insist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { MB_TIER_FRACTION, MB_WINDOW_CLOCKS, windowScale } from "../../main/device/detector.ts";
import { brief, failed, obstacleOf, report, undone, undoneInCapture } from "../answers.ts";
import { countOf, die, given, inRange, letter, type Options, portOf } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { microseconds } from "../detectorclock.ts";
import { sleep } from "../ending.ts";
import { rateWord } from "../labels.ts";
import { fixed } from "../output.ts";
import { foldSources, type Sender, sendersOf } from "../senders.ts";
import { pick, type UnitDescription } from "../units.ts";

type Verb = (unit: UnitDescription, port: PortIndex, opts: Options) => Answer | Promise<Answer>;

const VERBS = new Map<string, Verb>([
  ["status", status],
  ["summary", summary],
  ["sources", sources],
  ["events", events],
  ["enable", (unit, port) => enable(unit, port, true)],
  ["disable", (unit, port) => enable(unit, port, false)],
]);

async function microburst({ opts, words: [word = "status"] }: Call): Promise<Answer> {
  const unit = await pick(opts);
  const verb = VERBS.get(word);
  if (!verb) return die("microburst: status, summary, sources, events, enable or disable");
  const writes = word === "enable" || word === "disable" || given(opts, "clear");
  return verb(unit, portOf(opts, writes), opts);
}

const noDetector = (unit: UnitDescription) =>
  undoneInCapture(unit, "microburst detector (10G family)");

const noSenders = (unit: UnitDescription) =>
  capture.lastCode() === RESULT.NOT_THERE
    ? failed(unit, "the microburst detector has not finished that second - is it enabled?")
    : undone(unit, "sender table of the past seconds (SW firmware 0.2.4.8, HW firmware 0386)");

const us = (clocks: number) => fixed(microseconds(clocks), 1);

function enable(unit: UnitDescription, port: PortIndex, enabled: boolean): Answer {
  if (!capture.microburstEnable(unit.handle, port, enabled)) return noDetector(unit);
  noteDetector(unit.mac, port, enabled);
  const state = enabled ? "enabled" : "disabled";
  const what = `Port ${letter(port)} microburst detector ${state}`;
  return brief(unit, what, { port: letter(port), enabled });
}

function status(unit: UnitDescription, port: PortIndex, opts: Options): Answer {
  const now = capture.microburstStatus(unit.handle, port, given(opts, "clear"));
  if (!now) return noDetector(unit);
  const bytes = (value = 0) => `${String(value).padStart(10)} bytes`;
  const states = [
    now.enabled ? "enabled" : "disabled",
    `link ${rateWord(now.link1g)}`,
    now.active ? "burst in progress" : "idle",
    `sequence ${now.sequence}`,
  ];
  const { saturatedClocks } = now;
  const scale = windowScale(now, capture.versions(unit.handle)?.fpga);
  const lines = [
    `Port ${letter(port)} microburst detector: ${states.join(", ")}`,
    `\tSaturated clocks of the last burst: ${saturatedClocks} (${us(saturatedClocks)} us)`,
    "\tPeak backlog per forwarding tier (since the last clear):",
    ...MB_TIER_FRACTION.map((tier, index) => {
      const percent = fixed(100 * tier, 1).padStart(5);
      return `\t\t${percent} % of the link: ${bytes(now.tierPeakBytes[index])}`;
    }),
    "\tPeak wire bytes per window:",
    ...MB_WINDOW_CLOCKS.map(
      (clocks, index) =>
        `\t\t${us(clocks * scale).padStart(8)} us: ${bytes(now.windowPeakBytes[index])}`,
    ),
  ];
  return report(unit, lines, { port: letter(port), ...now });
}

function summary(unit: UnitDescription, port: PortIndex): Answer {
  const second = capture.microburstSummary(unit.handle, port);
  if (!second) return noDetector(unit);
  const figures = [
    `${second.bursts} bursts`,
    `link saturated ${fixed(second.saturatedPercent, 2)} % of the second ` +
      `(${us(second.saturatedClocks)} us)`,
    `${second.bytes} bytes / ${second.packets} packets in bursts`,
    `deepest backlog ${second.peakBytes} bytes`,
    `longest burst ${us(second.longestClocks)} us`,
    `link load ${fixed(second.linkLoadPercent, 2)} %`,
  ];
  const detector = insist(() => capture.microburstStatus(unit.handle, port, false));
  if (detector?.enabled === false) {
    const enable = `microburst enable --port ${letter(port)} -d ${unit.mac ?? unit.index}`;
    const state = `port ${letter(port)}'s microburst detector is off and measures nothing`;
    console.error(`${state} - switch it on: ${enable}`);
  }
  const scale = detector ? windowScale(detector, capture.versions(unit.handle)?.fpga) : 1;
  const durations = binLabels(scale).map((label, index) => {
    const unitOfTime = label.endsWith("m") ? "s" : "us";
    return `${label}${unitOfTime} ${second.hist[index] ?? 0}`;
  });
  const lines = [
    `Port ${letter(port)}, second #${second.sequence}: ${figures.join(", ")}`,
    `\tburst durations: ${durations.join("  ")}`,
  ];
  return report(unit, lines, { port: letter(port), ...second });
}

const LINK_BYTES_PER_CLOCK = 8;
const POLL_MS = 250;
/** A detector finishes a second each second, or none at all. */
const PATIENCE_MS = 3000;

async function sources(unit: UnitDescription, port: PortIndex, opts: Options): Promise<Answer> {
  const back = inRange(opts, "back", 0, 3, "--back takes 0 to 3 seconds");
  const seconds = back === undefined ? countOf(opts, "interval", 1) : 1;
  const detector = capture.microburstStatus(unit.handle, port, false);
  const bytesPerClock = detector?.linkBytesPerClock || LINK_BYTES_PER_CLOCK;

  const folded = new Map<string, SenderRow>();
  const sequences: number[] = [];
  let unattributed = 0;
  let finished = performance.now();
  while (sequences.length < seconds) {
    const table = capture.microburstSources(unit.handle, port, back ?? 0);
    if (table && table.sequence !== sequences.at(-1)) {
      foldSources(folded, table.entries);
      unattributed += table.unattributed;
      sequences.push(table.sequence);
      finished = performance.now();
      continue;
    }
    if (back !== undefined) return noSenders(unit);
    // Just switched on, a detector has no table before its first second is over.
    if (!detector || (!table && (sequences.length > 0 || obstacleOf(unit))))
      return noDetector(unit);
    if (performance.now() - finished > PATIENCE_MS) {
      return detector.enabled && sequences.length === 0
        ? noSenders(unit)
        : failed(unit, "the microburst detector finishes no new second - is it enabled?");
    }
    await sleep(POLL_MS);
  }

  const sequence = back === undefined ? null : sequences[0];
  const senders = sendersOf(folded.values(), bytesPerClock);
  const which =
    back === undefined ? `${seconds} second(s)` : `second #${sequence} (${opts.get("back")} back)`;
  const lines = [
    `Port ${letter(port)} senders of the bursts, ${which}:`,
    columns("sender", "bursts", "flat min", "flat avg", "flat max", "bytes avg", "load", "max"),
    ...senders.map(senderLine),
  ];
  if (unattributed > 0) {
    lines.push(`(${unattributed} burst(s) not attributed: table slot taken by another sender)`);
  }
  lines.push(`over ${seconds} second(s)`);
  return report(unit, lines, { port: letter(port), seconds, sequence, unattributed, senders });
}

const WIDTHS = [7, 9, 9, 9, 10, 6, 6];

function columns(sender: string, ...figures: string[]): string {
  const cells = figures.map((figure, index) => figure.padStart(WIDTHS[index] ?? 0));
  return [sender.padEnd(41), ...cells].join(" ");
}

function senderLine(row: Sender): string {
  const flat = [row.flatMinUs, row.flatAvgUs, row.flatMaxUs].map((each) => `${fixed(each, 1)}us`);
  const loads = [row.loadPercent, row.maxLoadPercent].map((each) => `${fixed(each, 1)}%`);
  return columns(row.sender, String(row.bursts), ...flat, String(row.bytesAvg), ...loads);
}

function events(unit: UnitDescription, port: PortIndex, opts: Options): Answer {
  const last = countOf(opts, "last", 10);
  const ring = capture.microburstRing(unit.handle);
  if (!ring) return noDetector(unit);
  const written = ring.written[port] ?? 0;
  const oldest = Math.max(0, written - Math.min(last, ring.depth));
  const kept: BurstEvent[] = [];
  for (let number = written; number > oldest; number--) {
    const event = capture.microburstEvent(unit.handle, port, number);
    if (event) kept.push(event);
  }
  const state = [
    `${written} events recorded`,
    `${ring.lost[port] ?? 0} bursts missed by the device poll`,
    `${ring.depth} kept`,
    `poll ${ring.pollMs} ms`,
    `merge ${ring.mergeMs} ms`,
    `device clock ${ring.nowMs} ms`,
  ];
  const lines = [`Port ${letter(port)}: ${state.join(", ")}`, ...kept.flatMap(eventLines)];
  return report(unit, lines, { port: letter(port), ring, events: kept });
}

function eventLines(event: BurstEvent): string[] {
  const figures = [
    `${event.bytes} bytes`,
    `${event.packets} packets in ${us(event.clocks)} us`,
    `peak backlog ${event.peakBytes}`,
    `saturated ${us(event.saturatedClocks)} us`,
    `${event.merged} bursts merged`,
    `${event.total} senders`,
  ];
  const truncated = event.truncated ? " (top senders only)" : "";
  const incomplete = event.complete ? "" : " (incomplete)";
  const heading = `event #${event.number}, ${event.ageMs} ms ago`;
  return [
    `\t${heading}: ${figures.join(", ")}${truncated}${incomplete}`,
    ...event.senders.map(({ mac, ip, bytes, packets }) => {
      const sender = `${mac} ${(ip ?? "").padEnd(39)}`;
      return `\t\t${sender} ${String(bytes).padStart(10)} bytes ${String(packets).padStart(8)} packets`;
    }),
  ];
}

export const commands: Commands = { microburst };

export const changes: Changes = [
  "microburst enable|disable",
  "microburst [status|summary|sources|events] --clear",
];
