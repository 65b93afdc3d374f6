/** The page's state as it lives: changed in one way, kept for the next start, undone and redone. */

import { createHistory } from "../../edithistory.ts";
import { t } from "../../i18n.ts";
import { readStored, writeStored } from "../../storage.ts";
import type { PageContext } from "../../types.ts";
import { expertAtStart, followExpert, shareExpert } from "./expert.ts";
import {
  DEFAULT_SETTINGS,
  type GeneratorRow,
  NO_SELECTION,
  type PacketGenState,
  type Shaping,
  UNSEEN,
} from "./records.ts";
import { changesFrom, savedText } from "./saved.ts";

type Changes = Partial<PacketGenState>;

/**
 * Called with the state to draw, and with the one that it drew last: null at first, and for the list
 * of the last run, which comes back without anybody's having changed anything.
 */
type Draw = (now: PacketGenState, drawn: PacketGenState | null) => void;

/** Whether one of these has changed since it was drawn. */
export const changed = (
  now: PacketGenState,
  drawn: PacketGenState | null,
  ...names: readonly (keyof PacketGenState)[]
): boolean => names.some((name) => now[name] !== drawn?.[name]);

export interface StateStore {
  readonly now: PacketGenState;
  /**
   * The one way to change anything. All changes within an animation frame are undone together, and so
   * are the steps in a row that carry the same tag.
   */
  change(changes: Changes, tag?: string): void;
  /** Draws at once, and then at most once an animation frame. */
  onChange(draw: Draw): void;
  /** Brings back the list of the last run: once, before anything is done to the list. */
  restore(): void;
  undo(): boolean;
  redo(): boolean;
  canUndo(): boolean;
  canRedo(): boolean;
}

/** How things stood before a change. */
interface UndoSnapshot {
  /** As `savedText` has it. */
  readonly cfg: string | null;
  /** The rows in it, which have been taken apart already. */
  readonly frames: readonly GeneratorRow[];
  readonly sel: readonly number[];
  readonly label: string;
}

/**
 * A long list takes its time: it is kept once the user has seen what became of it, and after this long
 * in a window that is not drawn.
 */
const KEPT_AFTER_MS = 100;

/** Changes that are not kept yet. */
interface Step {
  readonly before: UndoSnapshot;
  readonly tag: string | null;
  /** The unit whose list it is: by the time another may have its place. */
  readonly mac: string | null;
  readonly timer: ReturnType<typeof setTimeout>;
}

/** What is stored and undone. */
const KEPT: ReadonlySet<string> = new Set(["frames", ...Object.keys(DEFAULT_SETTINGS)]);

export function createState(context: PageContext): StateStore {
  const history = createHistory<UndoSnapshot>(({ cfg }) => cfg?.length ?? 0);
  const views: { readonly draw: Draw; drawn: PacketGenState | null }[] = [];
  let now: PacketGenState = {
    ...DEFAULT_SETTINGS,
    ...NO_SELECTION,
    ...UNSEEN,
    frames: [],
    fileLabel: "",
    message: "",
    done: false,
    expert: expertAtStart(),
    typedShape: null,
  };
  /** The list as it was last kept. */
  let cfg = savedText(now);
  let pending: Step | null = null;
  /** It has been drawn: what is changed from now on is the next one. */
  let isOver = false;
  let queued = false;
  let restored = false;
  let toldFull = false;

  const macNow = () => context.device()?.mac ?? null;

  const snapshot = (): UndoSnapshot => ({
    cfg,
    frames: now.frames,
    sel: [...now.sel],
    label: now.fileLabel,
  });

  function set(changes: Changes): void {
    now = { ...now, ...(changes.message !== undefined && { done: false }), ...changes };
    if (!queued) requestAnimationFrame(settle);
    queued = true;
  }

  function take(changes: Changes): void {
    const { expert } = now;
    set(changes);
    if (now.expert !== expert) shareExpert(context, now.expert);
  }

  function settle(): void {
    queued = false;
    isOver = true;
    for (const view of views) {
      const { drawn } = view;
      view.drawn = now;
      view.draw(now, drawn);
    }
    setTimeout(keep);
  }

  function keep(): void {
    if (!pending) return;
    const { before, tag, mac, timer } = pending;
    clearTimeout(timer);
    document.removeEventListener("visibilitychange", keep);
    pending = null;
    store(mac);
    // what ends as it began is no step
    if (before.cfg !== cfg) history.record(before, { tag });
  }

  function store(mac: string | null): void {
    const text = savedText(now);
    if (text === cfg) return;
    cfg = text;
    const key = `pg10:${mac}:0`;
    if (!mac || writeStored(key, text)) return;
    // an older list would come back in place of this one
    writeStored(key, null);
    if (!toldFull) take({ message: t("This list cannot be kept for the next start.") });
    toldFull = true;
  }

  function step(from: "undo" | "redo"): boolean {
    keep();
    const to = history[from](snapshot());
    if (!to) return false;
    const { frames } = to;
    const changes = { ...changesFrom(JSON.parse(to.cfg ?? "null"), now), frames };
    const sel = new Set(to.sel.filter((place) => place < frames.length));
    const first = sel.size > 0 ? Math.min(...sel) : -1;
    const selection = { sel, anchor: first, cursor: first };
    take({ ...changes, ...selection, fileLabel: to.label, message: "" });
    store(macNow());
    return true;
  }

  function restore(): void {
    if (restored) return;
    restored = true;
    const mac = macNow();
    const text = mac ? readStored(`pg10:${mac}:0`) : null;
    if (text === null) return;
    const { expert } = now;
    try {
      const kept = changesFrom(JSON.parse(text), now);
      // a card that nobody sees must not shape the load
      const shaping: Shaping = expert ? kept.shaping : { ...kept.shaping, mode: "off" };
      set({ ...kept, shaping, expert });
    } catch {
      return; // not ours, or cut short
    }
    for (const view of views) view.drawn = null;
    store(mac);
    history.clear();
  }

  followExpert(context, (on) => {
    if (!on) restore(); // it may bring a shape
    if (on || now.shaping.mode === "off") set({ expert: on });
    return now.expert;
  });

  return {
    get now() {
      return now;
    },

    change(changes, tag) {
      const names = Object.keys(changes) as (keyof PacketGenState)[];
      const changed = names.filter((name) => changes[name] !== now[name]);
      if (changed.length === 0) return;
      if (!changed.some((name) => KEPT.has(name))) {
        take(changes);
        return;
      }
      if (isOver) keep();
      isOver = false;
      document.addEventListener("visibilitychange", keep);
      pending ??= {
        before: snapshot(),
        tag: tag ?? null,
        mac: macNow(),
        timer: setTimeout(keep, KEPT_AFTER_MS),
      };
      take({ message: "", ...changes }); // the last action is no longer that one
    },

    onChange(draw) {
      views.push({ draw, drawn: now });
      draw(now, null);
    },

    restore,
    undo: () => step("undo"),
    redo: () => step("redo"),
    canUndo() {
      keep();
      return history.canUndo();
    },
    canRedo: () => history.canRedo(),
  };
}
