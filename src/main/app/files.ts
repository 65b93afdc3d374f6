/** What the window saves, and the folders and files it opens on the desktop. */

import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { appRoot } from "../../core/basics/approot.ts";
import { folderNames, statsOf } from "../../core/basics/diskquestions.ts";
import type { Done } from "../../core/shared/bridge.ts";
import { messageOf } from "../../core/shared/failure.ts";
import type { Event } from "../../core/shared/reading.ts";
import { wording } from "../../core/shared/wording.ts";
import { typedPath } from "../../shell/typedpath.ts";
import type { AppContext, AppHandlers } from "./context.ts";
import { nameFault } from "./filesinway.ts";
import { saveFile } from "./savefile.ts";

const SOURCE_WIDTH = 8;

const logLine = ({ at, source, message }: Event) =>
  `${new Date(at).toISOString()}  ${source.padEnd(SOURCE_WIDTH)}  ${message}\n`;

const isFolder = (path: string): Promise<boolean> =>
  statsOf(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

/**
 * A disk that sleeps does not hold the window up meanwhile. Node's own way to make the parents as well
 * never returns under /proc.
 */
async function makeFolder(folder: string): Promise<void> {
  if (await isFolder(folder)) return;
  const parent = dirname(folder);
  if (parent !== folder) await makeFolder(parent);
  try {
    await mkdir(folder);
  } catch (failure) {
    // Another call may have made it.
    if (!(await isFolder(folder))) throw failure;
  }
}

/** A disk that sleeps has woken up by then; a share that has gone may never answer. */
const LONGEST_ANSWER_MS = 30_000;

/** The names in the folder that a capture will write to. */
async function openForCapture(folder: string): Promise<string[]> {
  try {
    await makeFolder(folder);
  } catch {
    // The device library refuses a folder that is not there, and says why.
  }
  return folderNames(folder).catch(() => []);
}

export function fileHandlers({ shell, host, devices }: AppContext) {
  const { documents } = shell.paths;

  async function saveText(name: string, text: string): Promise<boolean> {
    const path = await shell.dialogs.saveFile({
      path: join(documents, name),
      filters: [{ name: "Text", extensions: ["txt"] }],
    });
    if (!path) return false;
    await saveFile(path, text);
    return true;
  }

  async function open<Extra>(path: string, extra: Extra): Promise<Done<Extra>> {
    const error = await shell.openPath(path);
    return error ? { error } : { ok: true, ...extra };
  }

  return {
    async logExport(id) {
      const events = devices.has(id) && (await host.logCall(id, "all"));
      if (!events || events.length === 0) return false;
      return saveText("kelvane-log.txt", events.map(logLine).join(""));
    },

    selfTestExport: (text, name) => saveText(name || "kelvane-selftest.txt", text),

    openNotices() {
      const notices = join(appRoot(), "THIRD-PARTY-NOTICES.txt");
      return existsSync(notices)
        ? open(notices, {})
        : { error: wording("the notices file is missing from this installation") };
    },

    defaultDir: () => documents,

    pickDirectory: (current) =>
      shell.dialogs.chooseFolder({ folder: typedPath(current, documents) }),

    async openDirectory(dir) {
      const folder = typedPath(dir, documents);
      try {
        // Fails for a file of that name, so nothing but a folder is ever opened.
        await makeFolder(folder);
      } catch (error) {
        return { error: `cannot create ${folder}: ${messageOf(error)}` };
      }
      return open(folder, { dir: folder });
    },

    async captureStart(id, config) {
      const directory = typedPath(config.directory, documents);
      const opened = openForCapture(directory);
      const there = await Promise.race([opened, sleep(LONGEST_ANSWER_MS, null)]);
      if (!there) return { error: wording("The capture folder gives no answer") };
      const error = nameFault(config, there, new Date());
      if (error !== null) return { error };
      const answer = await host.capCall(id, "start", [{ ...config, directory }]);
      return answer ?? { error: wording("device gone") };
    },
  } satisfies Partial<AppHandlers>;
}
