/** How far a port's scan is, beside the card's title; then how the last one went through. */

import { t } from "../../i18n.ts";
import { el, progressBar, setText } from "../../ui.ts";
import { fmtBytes } from "./amounts.ts";
import { mustWait, type Scope, type ScopePort } from "./state.ts";
import { barLog } from "./trace.ts";

/** The bar takes as long for a step as the scan took for it, in milliseconds. */
const SLIDE = { least: 150, most: 4000, first: 300 };

/**
 * Rounds before it splits, so 59.6 becomes 60 and reads "1:00", not "60 s". Minutes run on past an
 * hour: 3600 gives "60:00".
 */
export function duration(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  if (whole < 60) return `${whole} s`;
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, "0")}`;
}

function whyOf({ scan }: ScopePort): string {
  if (!scan) return "scan over";
  const { landed, looks, done, total } = scan;
  // `landed` counts the sweeps that are through, so the one under way is one further. Volumes are
  // kept in bits, hence the 8.
  return `sweep ${landed + 1}/${1 + looks.length} ${fmtBytes(done / 8)} of ${fmtBytes(total / 8)}`;
}

export function createProgress(scope: Scope, port: ScopePort) {
  const bar = progressBar("Scan");
  bar.classList.add("ok");
  const left = el("span", { class: "time-left" });
  const result = el("span", { class: "result" });
  const root = el("div", { class: "scope-progress" }, bar, left, result);
  let movedAt = 0;

  function moveBar(percent: number): void {
    // An unchanged value leaves `movedAt` alone, so `since` spans two real moves, however many
    // refreshes fell between them.
    if (bar.value === percent) return;
    const now = performance.now();
    const since = movedAt ? now - movedAt : SLIDE.first;
    // A step 900 ms after the last slides for 900 ms, one after 6 s for 4000; a return to zero
    // jumps.
    const slide = percent === 0 ? 0 : Math.min(SLIDE.most, Math.max(SLIDE.least, since));
    bar.style.setProperty("--slide", `${Math.round(slide)}ms`);
    bar.value = percent;
    movedAt = now;
    barLog(port.index, percent, whyOf(port));
  }

  function lineOf({ scan, finished }: ScopePort): string {
    if (mustWait(scope, port)) {
      return t("waiting for port {o} to finish", { o: port.letter === "A" ? "B" : "A" });
    }
    // `beginScan` clears `finished` and `completeScan` sets it, so a scan that was stopped early
    // leaves the line empty.
    if (scan || !finished) return "";
    const { kind, at, seconds } = finished;
    const name = t(kind === "deep" ? "Deep scan (Dirac)" : "Quick scan");
    const when = new Date(at).toLocaleString(undefined, { dateStyle: "short", timeStyle: "short" });
    return [name, when, duration(seconds)].join(" · ");
  }

  return {
    root,
    result,
    refresh() {
      const { scan } = port;
      const moves = !!scan && scan.kind !== "continuous" && !mustWait(scope, port);
      bar.hidden = !moves;
      left.hidden = !moves;
      // `progress` holds `shown` at 0.99 or less, so the bar ends at 99 and falls to 0 once the
      // port lets go of the scan.
      moveBar(moves ? Math.round(scan.shown * 100) : 0);
      // Null as well until `progress` has made its first estimate.
      const seconds = moves ? scan.left : null;
      setText(left, seconds === null ? "" : `${t("ETA:")} ${duration(seconds)}`);
      setText(result, lineOf(port));
    },
  };
}
