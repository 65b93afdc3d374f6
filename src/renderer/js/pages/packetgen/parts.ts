/** What the page gives its cards, and what it places and asks of them. */

import type { ImportedFrames } from "../../../../core/shared/bridge.ts";
import type { PageContext } from "../../types.ts";
import type { FoldableCard } from "../../ui.ts";
import type { GeneratorRow, PacketGenState } from "./records.ts";
import type { StateStore } from "./state.ts";

/** Every card draws from the state, and changes the page through it alone. */
export interface PacketGen {
  readonly context: PageContext;
  readonly state: StateStore;
  /** After a new list: puts it into the unit at once, so that Start finds it there. */
  load(): Promise<void>;
  /**
   * Before another shape: stops an engine that would go on at a load which the page does not show.
   * Answers whether the unit may have the shape. `shown` is the page before it.
   */
  settle(shown?: PacketGenState): Promise<boolean>;
  /** Whether an edit writes the frame's checksums again: PACKET VIEW has the switch. */
  keepChecksums(): boolean;
}

/** Behind the buttons of the list: each ends when the list is there, or was not wanted. */
export interface Loaders {
  /** From a file that the user picks, or as Wireshark hands them over. */
  loadCapture(given?: ImportedFrames): Promise<void>;
  loadPrepared(): Promise<void>;
  loadConfig(): Promise<void>;
  saveConfig(): Promise<void>;
}

/** The frame table with its settings. */
export interface ListCard {
  readonly root: FoldableCard;
  /** The buttons and the label of the list, for the line above the card. */
  readonly fileButtons: readonly HTMLElement[];
  /** What scrolls when the card is too low for its rows. */
  readonly tableHolder: HTMLElement;
  /** The selected rows for the clipboard; null without any. */
  copyText(): string | null;
  /** Null for a text that holds no frames. */
  framesFromText(text: string): readonly GeneratorRow[] | null;
  /**
   * Puts rows in behind the selected ones, selects them and says the English message, whose {n} is
   * their number. Refuses what the list has no room for, and says why.
   */
  insertFrames(rows: readonly GeneratorRow[], message: string): boolean;
}

/** PACKET VIEW, which follows the selection. */
export interface ViewCard {
  readonly root: FoldableCard;
  keepChecksums(): boolean;
}

/** The list's keys and its clipboard, wherever in the window the focus is. */
export interface PageKeys {
  /** For as long as the page is shown. */
  attach(): void;
  detach(): void;
}

/** The traffic's shape with the plan of what comes out. */
export interface ShapingCard {
  readonly root: FoldableCard;
  /**
   * Gives the unit the shape that the card shows, and says beside it what that comes to. The card
   * does so by itself when the shape changes; a load and a start do it, too. Answers why the unit
   * does not keep to the shape; null when it does.
   */
  send(): Promise<string | null>;
  /**
   * After a reading, with the state before it: a shape that the page has given the unit may be another
   * one at the new speed of a port. It is sent also while nothing is drawn.
   */
  follow(before: PacketGenState): void;
  /** In place of it while the engine rests: the next run may be another program's. */
  forget(): void;
  onTheme(): void;
}
