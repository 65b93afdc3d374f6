/** The card that answers who sent the bursts, and leads from there to their packets. */

import { messageOf } from "../../../../core/shared/failure.ts";
import type { SenderEntry, StreamState } from "../../../../core/shared/microburst.ts";
import type { PerPort } from "../../../../core/shared/ports.ts";
import type { ChartMark } from "../../chart/historychart.ts";
import { t } from "../../i18n.ts";
import { NEEDS_DRIVER } from "../../requires.ts";
import type { PageContext } from "../../types.ts";
import {
  card,
  cardTitle,
  el,
  help,
  labelled,
  select,
  setText,
  setTip,
  treeTable,
} from "../../ui.ts";
import { COLUMNS } from "./columns.ts";
import { SHORTEST, shortestText } from "./detector.ts";
import { parseFilter } from "./filter.ts";
import { openInWireshark, selectedSpan } from "./handoff.ts";
import { eventMarks } from "./marks.ts";
import { commonScale, type DetectorPort, type Ports } from "./port.ts";
import { pickedOf, type SenderLine, senderLines } from "./rows.ts";
import { type CoveredFold, SenderStore } from "./store.ts";

const SENDERS_A_PAGE = 10;
const MESSAGE_MS = 12_000;

const SHORTEST_HELP =
  "Only events whose burst lasted at least this long are shown and marked. The duration is the histogram's, and the thresholds follow the port's rate as its bins do. This is display only: the stored data is untouched, and a lower threshold brings everything back.";

/**
 * Seconds enter through `ingest` and stay in the store. refreshSenders turns the chosen window
 * into `rows`, and the selected and hovered keys are looked up in those rows to get the instants
 * that `marksOf` hands to the charts.
 */
export function createSenders(context: PageContext, ports: Ports) {
  const store = new SenderStore(ports);
  // In seconds back from now; 0 is the whole session.
  let span = 0;
  // In microseconds at scale 1. senderLines multiplies it by the scale common to both ports, so
  // the choice itself stays the same when a rate changes.
  let minFlat = 0;
  // The lines as last built. Marks and the Wireshark span are looked up here, so a selected key
  // that the filter has since removed yields nothing.
  let rows: readonly SenderLine[] = [];
  // Seconds since the epoch, by port. Hovered instants are kept apart from selected ones, so that
  // leaving a row takes away only its own marks.
  let markTimes: PerPort<number[]> = [[], []];
  let hoverTimes: PerPort<number[]> = [[], []];
  let silence = 0;
  let needsDriver = false;

  const table = treeTable(COLUMNS, {
    pageSize: SENDERS_A_PAGE,
    onSelect: refreshSelection,
    onHover: hoverMarks,
  });
  const status = el("span", { class: "sender-status" });
  const message = el("span", { class: "sender-message", role: "status" });
  const filter = el("input", {
    type: "text",
    class: "sender-filter",
    placeholder: "filter: address, port, time, flat>1ms, bytes>100k, load>50…",
    "aria-label": t("Filter"),
    oninput: refreshSenders,
  });
  // Labelled for scale 1 at first; refreshSenders rewrites the labels once the ports' scale is
  // known.
  const shortest = select(
    SHORTEST.map((value, place) => [value, shortestText(place, 1)]),
    minFlat,
    (value) => {
      minFlat = Number(value);
      refreshSenders();
    },
  );
  const windows = select(
    [
      [1, "1 s"],
      [10, "10 s"],
      [60, "1 min"],
      [600, "10 min"],
      [0, "Session"],
    ],
    span,
    (value) => {
      span = Number(value);
      refreshSenders();
    },
  );

  const root = card(
    el(
      "div",
      { class: "sender-actions" },
      cardTitle("SENDERS"),
      el("button", {
        type: "button",
        text: "Clear",
        title:
          "Forget every microburst event and every sender gathered so far: the table and the event marks start over from now. The graphs are kept (Reset graphs empties them).",
        onclick: clearSenders,
      }),
      el("button", {
        type: "button",
        text: "Open in Wireshark",
        title:
          "The packets of the selected events or senders: Wireshark opens the capture file that holds them, filtered to those seconds and those senders. During a live capture in Wireshark, the filter goes to that Wireshark. Needs a capture running while the bursts happened, and its file still there.",
        onclick: () => void openSelectionInWireshark(),
      }),
      status,
      message,
    ),
    el(
      "div",
      { class: "sender-choices" },
      filter,
      labelled("Min burst", shortest),
      help(SHORTEST_HELP),
      labelled("Window", windows),
    ),
    table.el,
  );
  root.classList.add("senders");

  /** Rebuilds the table; while nobody sees it the store goes on filling. */
  function refreshSenders(): void {
    // Choices made or data cleared meanwhile show up with the next call after the card is back in
    // the document.
    if (!root.isConnected) return;
    // The same choice names another duration when the scale changes: 105 stands for 105 µs at
    // scale 1 and for 840 µs when both ports are at scale 8.
    const scale = commonScale(ports);
    for (const [place, option] of [...shortest.options].entries()) {
      if (place > 0) setText(option, shortestText(place, scale));
    }
    const fold = store.currentFold(span);
    // Must be set before the selection is refreshed below, since timesOf reads `rows`.
    rows = senderLines(fold.folds.qualify(), ports, parseFilter(filter.value), minFlat);
    table.setRows(rows);
    // A selected sender may have gained seconds or lost some to the filter, so its marks are
    // worked out again even though the selection did not change.
    refreshSelection();
    // The driver notice goes before any count, because without seconds from the driver the counts
    // would only say that it is waiting.
    setText(status, needsDriver ? t(NEEDS_DRIVER) : statusText(fold));
    setTip(status, status.textContent ?? "");
  }

  /** The instants of the lines picked, by port. */
  function timesOf(keys: ReadonlySet<string>): PerPort<number[]> {
    const times: PerPort<number[]> = [[], []];
    for (const { line, whole, events } of pickedOf(rows, keys)) {
      // A sender picked as a whole brings all its marker times, which may be more than the
      // children listed under it. Events picked along with it are not added again.
      const instants = whole ? line.times : events.map(({ event }) => event.when);
      times[line.port] = times[line.port].concat(instants);
    }
    return times;
  }

  function refreshSelection(): void {
    markTimes = timesOf(table.selection);
  }

  // A null key, when no row is hovered, empties the hovered instants.
  function hoverMarks(key: string | null): void {
    hoverTimes = timesOf(new Set(key === null ? [] : [key]));
  }

  function clearSenders(): void {
    store.clear();
    // Done by hand because refreshSenders returns early while the card is not shown, and the
    // charts would keep marks of forgotten events.
    for (const { index } of ports) clearMarks(index);
    refreshSenders();
  }

  // Drops the marks of one port only; the store and the table's selection stay, so the next
  // refresh brings back marks for lines still selected.
  function clearMarks(port: DetectorPort["index"]): void {
    markTimes[port] = [];
    hoverTimes[port] = [];
  }

  // Ends the timer of the message before, which would otherwise wipe this one too early. The timer
  // calls back with an empty text, which clears the line and starts no new timer.
  function say(text: string): void {
    setText(message, t(text));
    setTip(message, t(text));
    clearTimeout(silence);
    if (text) silence = window.setTimeout(say, MESSAGE_MS, "");
  }

  async function openSelectionInWireshark(): Promise<void> {
    const selected = selectedSpan(pickedOf(rows, table.selection));
    if (!selected) return say("Select events or senders first");
    say("Opening…");
    clearTimeout(silence); // large files take minutes to merge
    // A failure is shown as its message in the same place as the outcome, and either one starts
    // the 12 seconds afresh.
    say(await openInWireshark(context.device(), selected).catch(messageOf));
  }

  return {
    root,
    refreshSenders,
    clearMarks,

    // Takes the whole batch before rebuilding, so the table is built once and not for each second.
    ingest(seconds: readonly SenderEntry[]): void {
      for (const second of seconds) store.ingestSecond(second);
      refreshSenders();
    },

    /** No seconds come past a driver that is too old for them. */
    takeStream(stream: StreamState): void {
      // Told by the mere presence of the key. Only a change rebuilds the table, so repeated states
      // cost nothing.
      const isOld = "driver" in stream;
      if (isOld === needsDriver) return;
      needsDriver = isOld;
      refreshSenders();
    },

    /** For the port's timeline; `at` is the instant at its right edge. */
    marksOf: (port: DetectorPort["index"], at: number): ChartMark[] =>
      eventMarks(markTimes[port].concat(hoverTimes[port]), at),

    /** The senders of the chosen window, without the table's filter. */
    covered(): CoveredFold {
      return store.currentFold(span);
    },
  };
}

/**
 * Waiting means that neither port has a sampled second in the window. Seconds without any sender
 * do count, so a quiet link leaves the status empty. Unattributed bursts are added over both ports
 * and mentioned only above zero.
 */
function statusText({ sampled, unattributed }: CoveredFold): string {
  if (sampled[0] + sampled[1] === 0) return t("waiting for device samples");
  const n = unattributed[0] + unattributed[1];
  return n > 0 ? t("{n} hash collision(s), folded into Port Oversubscription", { n }) : "";
}
