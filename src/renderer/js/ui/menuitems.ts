/** What a context menu is made of, and the search through all its levels. */

export interface PickItem {
  readonly label: string;
  /** Runs once the menu is gone. */
  readonly onPick: () => void;
  /** Shown at the right, such as a shortcut. */
  readonly hint?: string;
  readonly disabled?: boolean;
}

export interface SubmenuItem {
  readonly label: string;
  readonly submenu: readonly MenuItem[];
  readonly disabled?: boolean;
}

export interface ValueItem {
  readonly input: true;
  readonly label: string;
  readonly value?: string | number;
  readonly placeholder?: string;
  readonly width?: number;
  /** The text may have line breaks, typed with Shift and Enter. */
  readonly lines?: boolean;
  /** Answers why it refuses the text; the menu then stays open for a correction. */
  readonly onEnter: (text: string) => string | null | undefined;
}

export interface SearchItem {
  readonly search: true;
  readonly placeholder?: string;
}

/** A false value is a separator line. */
export type MenuItem =
  PickItem | SubmenuItem | ValueItem | SearchItem | { readonly heading: string } | null | false;

export interface FoundItem {
  readonly item: PickItem;
  /** The labels that lead to it. */
  readonly path: readonly string[];
}

const MOST_FOUND = 60;

export function pickable(
  items: readonly MenuItem[],
  path: readonly string[] = [],
): readonly FoundItem[] {
  return items.flatMap((item) => {
    if (!item) return [];
    if ("submenu" in item) return pickable(item.submenu, [...path, item.label]);
    return "onPick" in item ? [{ item, path }] : [];
  });
}

/** Null while nothing is asked for. */
export function found(choices: readonly FoundItem[], typed: string): readonly FoundItem[] | null {
  const wanted = typed.trim().toLowerCase();
  if (wanted === "") return null;
  return choices
    .filter(({ item, path }) => [...path, item.label].join(" ").toLowerCase().includes(wanted))
    .slice(0, MOST_FOUND);
}
