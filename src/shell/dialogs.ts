/**
 * The file dialog's side towards the disk. The debugging protocol has none for saving or for folders,
 * so the shell draws one of its own over the page (see `page/filedialog.ts`).
 */

import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, parse, resolve, sep } from "node:path";
import { folderNames, statsOf } from "../core/basics/diskquestions.ts";
import type { Bridge } from "./bridge.ts";
import type { FileFilter } from "./filefilter.ts";
import type { Entry, FileDialogRequest, Listing, Place, Target } from "./page/messages.ts";
import type { ShellDialogs, ShellPaths } from "./shell.ts";
import { typedPath } from "./typedpath.ts";

/**
 * Callers ask through the `ShellDialogs` methods, each of which waits in `ask` until the page
 * sends "chosen" to `answer`. Without an attached desk they end at once with null.
 */
export interface FileDialogs extends ShellDialogs {
  attach(desk: Bridge): void;
  detach(): void;
  /** The page's questions while a dialog is open, and the user's choice. */
  answer(method: string, payload: unknown): unknown;
}

/**
 * Null means that the dialog ended without a choice.
 */
type Choice = readonly string[] | null;

type Question = Pick<FileDialogRequest, "kind" | "title" | "confirm"> & {
  readonly folder: string;
  readonly several?: boolean;
  readonly name?: string;
  readonly filters?: readonly FileFilter[];
};

const EVERY_FILE: readonly FileFilter[] = [{ name: "All files", extensions: ["*"] }];

export function createFileDialogs(paths: ShellPaths, locale: string): FileDialogs {
  // What resolves each waiting `ask`, by request id. An entry leaves with its "chosen" or with
  // `cancelAll`.
  const open = new Map<number, (choice: Choice) => void>();
  let desk: Bridge | null = null;
  let count = 0;

  // Settles every waiting `ask` with null; without this its caller would wait forever for a page
  // that no longer shows the dialog.
  const cancelAll = () => {
    for (const choose of open.values()) choose(null);
    open.clear();
  };

  async function ask(question: Question): Promise<Choice> {
    if (!desk) return null;
    // The count is not reset by `detach` or a reload, so a late "chosen" for dialog 1 cannot
    // settle dialog 2.
    count += 1;
    // The defaults also apply to a field that is passed as undefined, as `openFile` does with
    // `filters` when its caller gives none.
    const { several = false, name = "", filters = EVERY_FILE, ...rest } = question;
    const request: FileDialogRequest = {
      ...rest,
      id: count,
      several,
      name,
      filters,
      locale,
    };
    desk.push("fileDialog", request);
    // There is no await between the push and this, so an answer that comes in as a later event
    // finds its entry.
    return new Promise((choose) => open.set(request.id, choose));
  }

  return {
    async openFile({ title = "Open file", folder = paths.documents, filters } = {}) {
      const choice = await ask({ kind: "open", title, confirm: "Open", folder, filters });
      // Null and an empty list both end as null here.
      return choice?.[0] ?? null;
    },
    async openFiles({ title = "Open files", folder = paths.documents, filters } = {}) {
      const question = { kind: "open", title, confirm: "Open", folder, filters } as const;
      const choice = await ask({ ...question, several: true });
      return choice && [...choice];
    },
    async saveFile({ title = "Save file", path, filters }) {
      // A relative path counts from the working directory: with /srv as that, "out/a.txt" gives
      // the folder /srv/out and the name "a.txt".
      const folder = dirname(resolve(path));
      const name = basename(path);
      const choice = await ask({ kind: "save", title, confirm: "Save", folder, name, filters });
      return choice?.[0] ?? null;
    },
    async chooseFolder({ title = "Choose folder", folder = paths.documents } = {}) {
      const choice = await ask({ kind: "folder", title, confirm: "Choose", folder });
      return choice?.[0] ?? null;
    },

    attach(next) {
      desk = next;
    },
    detach() {
      // Goes before `cancelAll`, so a caller that asks again after its null gets null again.
      desk = null;
      cancelAll();
    },
    async answer(method, payload) {
      switch (method) {
        case "started": // A page that is loaded again has no dialog any more.
          return cancelAll();
        case "list":
          return list(payload as string, paths);
        case "listNearest":
          return listNearest(payload as string, paths);
        case "look":
          return look(payload as { folder: string; text: string });
        case "makeFolder": {
          const { folder, name } = payload as { folder: string; name: string };
          const made = resolve(folder, name);
          // Not recursive, so a name that exists already is an error instead of a silent success.
          // The answer lists the new folder, which moves the dialog into it.
          await mkdir(made);
          return list(made, paths);
        }
        case "chosen": {
          const { id, choice } = payload as { id: number; choice: Choice };
          // An id that is settled or cancelled already has no entry, and its answer is ignored.
          open.get(id)?.(choice);
          open.delete(id);
          return null;
        }
        default:
          throw new Error(`no such call: ${method}`);
      }
    },
  };
}

/** The folder itself, or the closest one above it that can be read. */
async function listNearest(folder: string, paths: ShellPaths): Promise<Listing> {
  // For /srv/a/b with both a and b gone, this tries /srv/a/b, then /srv/a, and answers with /srv.
  for (let path = resolve(folder); ; path = dirname(path)) {
    try {
      // The await matters: without it a rejection would leave the function past this `catch`, and
      // no parent would be tried.
      return await list(path, paths);
    } catch (error) {
      // The top folder is its own parent. Stopping there keeps the loop finite and passes on the
      // last error.
      if (dirname(path) === path) throw error;
    }
  }
}

/**
 * Names that start with a dot are left out before their stats are read. The rest are read side by
 * side, and `Promise.all` keeps their order.
 */
async function list(folder: string, paths: ShellPaths): Promise<Listing> {
  const names = await folderNames(folder);
  const entries = await Promise.all(
    names.filter((name) => !name.startsWith(".")).map((name) => describe(folder, name)),
  );
  return {
    folder,
    trail: trailOf(folder),
    places: placesOf(paths),
    entries: entries.filter((entry) => entry !== null),
  };
}

/**
 * Null instead of a rejection, since one rejected entry would make the whole `Promise.all` in
 * `list` fail.
 */
async function describe(folder: string, name: string): Promise<Entry | null> {
  const path = join(folder, name);
  try {
    const found = await statsOf(path);
    return { name, path, isFolder: found.isDirectory(), size: found.size, modified: found.mtimeMs };
  } catch {
    return null; // A link to nothing, or deleted since.
  }
}

/** The folders from the top down to this one. */
function trailOf(folder: string): Place[] {
  const { root } = parse(folder);
  // For /srv/data the names are "srv" and "data", with the paths /srv and /srv/data after the
  // root. For the root itself the split gives one empty string, which the filter drops.
  const names = folder.slice(root.length).split(sep).filter(Boolean);
  return [
    { name: root, path: root },
    ...names.map((name, index) => ({ name, path: join(root, ...names.slice(0, index + 1)) })),
  ];
}

function placesOf({ documents }: ShellPaths): Place[] {
  const home = homedir();
  // On Windows this is the drive that holds the home folder.
  const { root } = parse(home);
  return [
    { name: "Home", path: home },
    { name: "Documents", path: documents },
    { name: "Computer", path: root },
  ];
}

/** What a typed name stands for. */
async function look({ folder, text }: { folder: string; text: string }): Promise<Target> {
  const path = typedPath(text, folder);
  // A failed lookup becomes "nothing" whatever its cause, so the page gets a kind to decide on and
  // not an error.
  const found = await statsOf(path).catch(() => null);
  const kind = found?.isDirectory() ? "folder" : found ? "file" : "nothing";
  return { path, kind, name: basename(path), folder: dirname(path) };
}
