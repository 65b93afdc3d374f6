/**
 * What a unit's GPS receiver sees: every satellite, which of them the fix uses, and what the
 * receiver makes of them.
 */

import type { GpsDetail, GpsView } from "../../core/shared/gps.ts";
import type { Reading } from "../../core/shared/reading.ts";
import { SkyPlot } from "./chart/skyplot.ts";
import { factsOf, wordOf } from "./gpsdetail/facts.ts";
import { satelliteTable } from "./gpsdetail/satellites.ts";
import { t } from "./i18n.ts";
import type { PageContext } from "./types.ts";
import {
  type ChipKind,
  cardTitle,
  chip,
  el,
  foldableCard,
  setText,
  subtitle,
  type TableRow,
  table,
  themeColors,
} from "./ui.ts";
import { whileShown } from "./whileshown.ts";

/**
 * Handed to whileShown together with the request, in milliseconds.
 */
const ASK_AGAIN_MS = 1000;

/**
 * Both lists are read by the receiver's own number, so their order matters: 0 is OK in "ok", 1 is
 * an alarm in "bad". 2 has a word but no look, which leaves its chip at "warn".
 */
const TRAIM = ["OK", "alarm", "unknown"] as const;
const TRAIM_LOOK: readonly ChipKind[] = ["ok", "bad"];

/**
 * Only a 3D fix counts as good: a 2D fix, any other value and a missing `dop` are all shown as
 * "bad", and so is a `pps` that is off or missing.
 */
function statusChips({ dop, pps, survey }: GpsView): HTMLElement[] {
  const chips = [
    dop?.fix === 3 ? chip("3D fix", "ok") : chip(dop?.fix === 2 ? "2D fix" : "no fix", "bad"),
    pps?.on ? chip("PPS out", "ok") : chip("no PPS", "bad"),
  ];
  if (!survey) return chips;
  // A `traim` of null becomes -1, which is no index, so the chip falls back to "warn" and wordOf
  // writes a dash.
  const look = TRAIM_LOOK[survey.traim ?? -1] ?? "warn";
  return [...chips, chip(`TRAIM ${t(wordOf(TRAIM, survey.traim))}`, look)];
}

/**
 * The page drives the card through what is returned: `poll` for each reading, `theme` when the
 * colours change. Drawing happens in `render` alone, once an answer to gpsDetail has come.
 */
export function createGpsCard(context: PageContext) {
  let enabled = true;
  // Kept from the last reading, because the receiver's detail arrives by a request of its own and
  // the table of facts needs both.
  let timing: Reading["timing"] = null;
  /** Each has a line from the moment it was first seen. */
  const systems = new Set(["GPS", "GLONASS", "Galileo", "SBAS"]);

  const chips = el("span", { class: "gps-chips" });
  const version = el("span", { class: "muted" });
  const rawButton = el("button", { type: "button", text: "Show NMEA", onclick: toggleRaw });
  const runButton = el("button", { type: "button", text: "Stop", onclick: toggleRun });
  const note = subtitle("The receiver’s sentences need SW firmware 0.2.5.11 or later.");
  note.hidden = true;
  const canvas = el("canvas", { class: "sky", "aria-label": t("GPS RECEIVER") });
  const facts = table<TableRow>(["", { label: "", num: true }], []);
  facts.classList.add("gps-facts", "selectable");
  const satellites = satelliteTable();
  const raw = el("pre", { class: "gps-raw mono selectable", tabindex: 0, hidden: true });

  const root = foldableCard(
    [
      cardTitle("GPS RECEIVER"),
      chips,
      el("span", { class: "spacer" }),
      version,
      rawButton,
      runButton,
    ],
    subtitle(
      "The receiver’s own sentences: every satellite in view, its signal, and which ones the fix uses. Solid dots are used by the fix, hollow ones are only in view; the bigger the dot, the stronger the signal.",
    ),
    note,
    el("div", { class: "gps-sky" }, canvas, facts),
    satellites.root,
    raw,
  );
  // Unfolding asks at once instead of waiting for the next reading. On folding the same call
  // returns early.
  root.onFold = () => poll();
  const sky = new SkyPlot(canvas);
  const theme = () => sky.setTheme(themeColors());
  theme();

  // `enabled` is looked at again after the wait: Stop may be pressed while the request is under
  // way, and a late answer would then replace the "stopped" chip.
  const receiver = whileShown(root, ASK_AGAIN_MS, async () => {
    try {
      const detail = await kelvane.gpsDetail(context.deviceId());
      if (enabled) render(detail);
    } catch {
      // the next reading asks again
    }
  });

  // The timing is stored before the check, so a card that is stopped or folded still has the
  // latest one when it draws again.
  function poll(reading?: Reading): void {
    if (reading) timing = reading.timing;
    if (!enabled || root.isFolded()) return;
    if (reading) receiver.withReading(reading);
    else void receiver.now();
  }

  // Null and an unsupported receiver both bring up the note about the firmware and leave
  // everything else as it was last drawn.
  function render(detail: GpsDetail | null): void {
    note.hidden = !!detail?.supported;
    if (!detail?.supported) return;
    setText(version, detail.receiver ? `${t("receiver")} ${detail.receiver}` : "");
    chips.replaceChildren(...statusChips(detail));
    // Names are only ever added, so a system whose satellites have all set keeps its line and its
    // place in the table.
    for (const name of Object.keys(detail.summary)) systems.add(name);
    facts.setRows(factsOf(detail, systems, timing ?? null).map((cells) => ({ cells })));
    sky.setData(detail.satellites);
    satellites.show(detail.satellites);
    setText(raw, detail.raw.join("\n"));
  }

  function toggleRaw(): void {
    raw.hidden = !raw.hidden;
    setText(rawButton, t(raw.hidden ? "Show NMEA" : "Hide NMEA"));
  }

  function toggleRun(): void {
    enabled = !enabled;
    setText(runButton, t(enabled ? "Stop" : "Start"));
    if (enabled) poll();
    else chips.replaceChildren(chip("stopped"));
  }

  return { root, poll, theme };
}
