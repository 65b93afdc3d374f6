/**
 * The long lists in answers to the page. Spoken at once they would hold up the browser, this process
 * and the page, so the page fetches them in pieces, as it does its files.
 */

import { messageOf } from "../core/shared/failure.ts";
import { ORIGIN, type RestOfAnswer } from "./page/messages.ts";

const ROWS = `${ORIGIN}/rows/`;
/** Rows: a shorter list is spoken with its answer. */
const LONG = 500;
/** Characters: as much as a page reads between two of its pictures. */
const PIECE = 1024 * 1024;

export interface LongLists {
  /** The answer without its long list, if it has one, and where the page finds that. */
  part(answer: unknown): { answer: unknown; rest?: RestOfAnswer };
  /** The next `MoreRows` of the list at the address; null for another address. */
  next(address: string): string | null;
  /** The page that would fetch them is gone. */
  clear(): void;
}

/** `spell` writes a row as it would be spoken. */
export function createLongLists(spell: (row: unknown) => string): LongLists {
  const lists = new Map<string, Iterator<unknown>>();
  let count = 0;

  function keep(rows: readonly unknown[]): string {
    count += 1;
    const address = `${ROWS}${count}`;
    lists.set(address, rows.values());
    return address;
  }

  return {
    part(answer) {
      if (isLong(answer)) return { answer: [], rest: { address: keep(answer) } };
      if (!isRecord(answer)) return { answer };
      for (const [field, rows] of Object.entries(answer)) {
        if (!isLong(rows)) continue;
        return { answer: { ...answer, [field]: [] }, rest: { address: keep(rows), field } };
      }
      return { answer };
    },
    next(address) {
      if (!address.startsWith(ROWS)) return null;
      const texts: string[] = [];
      let length = 0;
      try {
        while (length < PIECE) {
          const row = lists.get(address)?.next();
          if (!row || row.done) {
            lists.delete(address);
            break;
          }
          const text = spell(row.value);
          texts.push(text);
          length += text.length;
        }
        return `[${texts.join()}]`;
      } catch (error) {
        return spell({ failure: messageOf(error) });
      }
    },
    clear: () => lists.clear(),
  };
}

const isLong = (value: unknown): value is unknown[] => Array.isArray(value) && value.length > LONG;

const isRecord = (value: unknown): value is object =>
  typeof value === "object" && value !== null && !(value instanceof Uint8Array);
