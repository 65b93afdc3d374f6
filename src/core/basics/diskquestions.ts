/**
 * Questions to disks, each asked once for all who want to know meanwhile. A share that has gone gives
 * no answer for minutes, and every question holds one of the few threads that a process has for files.
 */

import type { Stats } from "node:fs";
import { readdir, stat } from "node:fs/promises";

export function sharedAnswers<Answer>() {
  const sought = new Map<string, Promise<Answer>>();
  return (key: string, seek: () => Promise<Answer>): Promise<Answer> => {
    const answer = sought.get(key) ?? seek().finally(() => sought.delete(key));
    sought.set(key, answer);
    return answer;
  };
}

const names = sharedAnswers<string[]>();
const stats = sharedAnswers<Stats>();

export const folderNames = (folder: string) => names(folder, () => readdir(folder));
export const statsOf = (path: string) => stats(path, () => stat(path));

export const isThere = (path: string): Promise<boolean> =>
  statsOf(path).then(
    () => true,
    () => false,
  );
