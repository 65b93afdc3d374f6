/** What happened to a unit while the Manager watched it. */

import { dayAndClockText } from "../../../core/shared/clocktext.ts";
import { messageOf } from "../../../core/shared/failure.ts";
import type { Event } from "../../../core/shared/reading.ts";
import { t } from "../i18n.ts";
import { withDecimalMark } from "../locale.ts";
import { table as tableBlock } from "../report/blocks.ts";
import type { Page, PageContext, PageSignal } from "../types.ts";
import { arrange } from "../ui/arrange.ts";
import { card, cardTitle, el, notice, rowFlips, subtitle, table, toggle } from "../ui.ts";

/**
 * The most events kept as readings bring new ones. A full load is not cut to it.
 */
const KEPT = 2000;
/**
 * The most rows that the table draws, counted after the switched-off sources are left out.
 */
const SHOWN = 500;
const REPORTED = 120;
/** The events of any other source are always shown. */
const SOURCES = ["Port A", "Port B", "Capture", "Device"];
const HEADERS = ["Time", "Source", "Message"];

/** In the window's language, with the system's decimal mark. */
function wordsOf({ message, template, figures = {} }: Event): string {
  // Without a template the message itself is the text to translate, and no figures are put in.
  if (template === undefined) return t(message);
  // The marks are changed before the figures go into the sentence, so that dots in its own words
  // stay as they are.
  const written = Object.entries(figures).map(([name, text]) => [name, withDecimalMark(text)]);
  return t(template, Object.fromEntries(written));
}

/**
 * Events are compared by content, since the same one may come from the whole log and again in a
 * reading. Two with the same time, source and message count as one.
 */
const isSame = (a: Event, b: Event) =>
  a.at === b.at && a.source === b.source && a.message === b.message;

export function createLogs(context: PageContext): Page {
  const id = context.deviceId();
  const signal: PageSignal = {
    busy: false,
    alert: false,
    good: false,
    busyWhy: "new lines in the log",
  };
  let events: readonly Event[] = [];
  const off = new Set<string>();
  // Rows are kept by event object, so a redraw builds only those it has not drawn yet. The map is
  // weak and does not keep a dropped event and its row alive.
  const drawn = new WeakMap<Event, HTMLTableRowElement>();

  const clear = el("button", { type: "button", text: "Clear Log", onclick: clearLog });
  const save = el("button", {
    type: "button",
    text: "Export Log",
    onclick: exportLog,
  });
  const list = table(HEADERS, []);
  list.classList.add("selectable");
  const lines = list.tBodies[0] as HTMLTableSectionElement;
  const empty = el("div", { class: "empty", text: "nothing recorded yet" });
  const place = el("div", { class: "scroll" }, empty, list);

  const sourceRow = (source: string) => {
    const shown = toggle(null, true, (on) => {
      if (on) off.delete(source);
      else off.add(source);
      draw();
    });
    const label = el("span", { class: "setting-label", text: source });
    return rowFlips(el("div", { class: "setting" }, label, shown), shown);
  };

  const root = el(
    "div",
    { class: "page" },
    el(
      "div",
      { class: "logs" },
      card(
        cardTitle("CONTROLS"),
        el("div", { class: "log-actions" }, clear, save),
        subtitle("Show events from"),
        SOURCES.map(sourceRow),
      ),
      el("div", { class: "card grow" }, place),
    ),
  );

  const passing = () => events.filter(({ source }) => !off.has(source));

  const lineOf = (event: Event): HTMLTableRowElement => {
    const known = drawn.get(event);
    if (known) return known;
    const line = el(
      "tr",
      null,
      el("td", { class: "num" }, dayAndClockText(new Date(event.at))),
      el("td", { text: event.source }),
      el("td", null, wordsOf(event)),
    );
    drawn.set(event, line);
    return line;
  };

  function draw(): void {
    // New events are added at the end, so the cut from the end keeps the newest and the reversal
    // puts them on top: of 700 that pass, the last 500 are drawn.
    const shown = passing().slice(-SHOWN).reverse();
    empty.hidden = shown.length > 0;
    list.hidden = shown.length === 0;
    arrange(lines, shown.map(lineOf));
    // Both buttons go by all events held, not by the switches: a table that the switches have
    // emptied can still be cleared or exported.
    clear.disabled = events.length === 0;
    save.disabled = events.length === 0;
  }
  draw();

  async function load(): Promise<void> {
    events = (await kelvane.logAll(id)) ?? [];
    draw();
  }

  async function clearLog(): Promise<void> {
    await kelvane.logClear(id);
    await load(); // what is left, should it not have been cleared
  }

  async function exportLog(): Promise<void> {
    try {
      await kelvane.logExport(id);
    } catch (error) {
      void notice("The log was not saved", messageOf(error));
    }
  }

  return {
    title: "Logs",
    root,
    signal,
    available: () => true,

    mount: () => void load(),

    onSample({ log = [] }) {
      // the whole log may hold what the next reading brings, and a shown page gets the newest again
      const news = log.filter((event) => !events.some((held) => isSame(held, event)));
      if (news.length > 0) {
        // With 1990 held and 15 new, the 5 oldest are dropped.
        events = [...events, ...news].slice(-KEPT);
        if (root.isConnected) draw();
        else signal.busy = true;
      }
      // The mark stands for lines that came while the page was out of the document, and goes with
      // the first reading after it is back.
      if (root.isConnected) signal.busy = false;
    },

    async report() {
      await load(); // the page may never have been shown
      // The report obeys the switches as the table does, but runs from old to new.
      const lines = passing()
        .slice(-REPORTED)
        .map((event) => [new Date(event.at).toLocaleString(), t(event.source), wordsOf(event)]);
      const heads = HEADERS.map((head) => t(head));
      return lines.length > 0 ? [tableBlock(t("Event log"), heads, lines)] : null;
    },
  };
}
