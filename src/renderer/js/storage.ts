/**
 * What the window keeps between its runs. A storage that cannot be read counts as empty, and
 * one that cannot be written leaves the setting to last as long as the window.
 *
 * The browser writes its storage late, and throws all of it away when it starts on a full disk. So the
 * application has a copy of it, and whichever of the two has seen more changes is the one that counts.
 */

import type { StoredItems } from "../../core/shared/bridge.ts";

const CHANGES_KEY = "kv.changes";
const bridge = globalThis.kelvane;

export function readStored(key: string): string | null {
  try {
    return localStorage.getItem(key);
  } catch {
    return null;
  }
}

/** Null removes the key. Answers whether the storage took it. */
export function writeStored(key: string, text: string | null): boolean {
  const isTaken = put(key, text);
  if (isTaken) copy({ [key]: text });
  return isTaken;
}

function put(key: string, text: string | null): boolean {
  try {
    if (text === null) localStorage.removeItem(key);
    else localStorage.setItem(key, text);
    return true;
  } catch {
    return false;
  }
}

function everything(): StoredItems {
  try {
    return { ...localStorage };
  } catch {
    return {};
  }
}

function copy(items: StoredItems, isAll = false): void {
  if (!bridge) return;
  changes += 1;
  put(CHANGES_KEY, String(changes));
  bridge.copyStored(changes, items, isAll);
}

let changes = Number(readStored(CHANGES_KEY));

// No setting is read before that: who reads one imports this module.
if (bridge) {
  const { copiedChanges } = bridge;
  if (copiedChanges === null || copiedChanges < changes) {
    copy(everything(), true);
  } else if (copiedChanges > changes) {
    const items = { ...(await bridge.copiedItems()), [CHANGES_KEY]: String(copiedChanges) };
    for (const [key, text] of Object.entries(items)) put(key, text);
    changes = copiedChanges;
  }
}
