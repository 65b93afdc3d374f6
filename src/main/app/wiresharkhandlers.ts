/** Wireshark, asked for by the window. */

import { readFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { privateFolder, replaceFile } from "../../core/basics/tempfiles.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { wording } from "../../core/shared/wording.ts";
import { typedPath } from "../../shell/typedpath.ts";
import { pcapngWrite } from "../pktgen.ts";
import * as wireshark from "../wireshark.ts";
import type { AppContext, AppHandlers } from "./context.ts";

/**
 * Both open dialogs offer all three extensions. The save dialog of the merge borrows only the
 * name, since it offers pcapng alone.
 */
const CAPTURES = { name: "Capture files", extensions: ["pcapng", "pcap", "cap"] };

/**
 * Building the handlers already has an effect: the saved choice about the profile is applied here,
 * before the window can ask for anything.
 */
export function wiresharkHandlers({ shell }: AppContext) {
  const { userData, appData, documents } = shell.paths;
  const settings = `${userData}/wireshark.json`;
  wireshark.setUseProfile(savedUseProfile(settings));

  return {
    wiresharkStatus: () => wireshark.status(),
    wiresharkInstall: (piece) => wireshark.install(piece),
    wiresharkUninstall: (piece) => wireshark.uninstall(piece),

    wiresharkUseProfile(on) {
      // Whatever the page sends becomes true or false before it is used and saved. It takes effect
      // first and is written second, so a failed write does not undo it.
      const useProfile = Boolean(on);
      wireshark.setUseProfile(useProfile);
      try {
        replaceFile(settings, JSON.stringify({ useProfile }));
      } catch {
        // Then it holds for this run.
      }
      return wireshark.status();
    },

    // A file named by the caller skips the dialog; an empty name counts as none. A dialog closed
    // without a choice answers null, and the default lets the call come without any argument.
    async wiresharkOpenFile({ file, dir, filter } = {}) {
      const path =
        file ||
        (await shell.dialogs.openFile({
          folder: typedPath(dir, documents),
          filters: [CAPTURES, { name: "All files", extensions: ["*"] }],
        }));
      return path ? wireshark.openFile(path, filter) : null;
    },

    async wiresharkOpenNewest(dir, sinceMs) {
      const file = await wireshark.newestCapture(typedPath(dir, documents), sinceMs);
      if (!file) return { error: wording("No capture file in that folder yet") };
      // `file` comes after the spread, so the path found here wins over a field of that name in
      // the answer.
      return { ...(await wireshark.openFile(file)), file };
    },

    wiresharkCaptureFiles: (dir, pattern) =>
      wireshark.captureFiles(typedPath(dir, documents), pattern),
    // `dir` and `tmp` stand after the spread and so replace whatever the span holds under those
    // names.
    wiresharkOpenEvents: (span) =>
      wireshark.openEvents({
        ...span,
        dir: typedPath(span.dir, documents),
        tmp: privateFolder(),
      }),
    wiresharkLiveFilter: (filter) => wireshark.liveFilter(join(appData, "Ostevar"), filter),
    wiresharkOpenLive: (mac) => wireshark.openLive(mac),

    async wiresharkOpenFrames(frames) {
      try {
        // The name is fixed, so each call replaces the frames of the one before.
        const file = join(privateFolder(), "kelvane-generator-frames.pcapng");
        const rows = frames.map(({ data, tsNs, port, preamble }) => ({
          data: Buffer.from(data, "base64"),
          tsNs: BigInt(tsNs || 0),
          port,
          preamble,
        }));
        replaceFile(file, pcapngWrite(rows));
        // The `await` matters: without it a rejection would pass by the `catch` below and reach
        // the caller as a failure instead of an `error` answer.
        return await wireshark.openFile(file);
      } catch (error) {
        return { error: messageOf(error) };
      }
    },

    async wiresharkMerge() {
      const files = await shell.dialogs.openFiles({
        title: "Captures to merge (two Kelvanes on GPS time)",
        folder: documents,
        filters: [CAPTURES],
      });
      if (!files) return null;
      // The first two are taken out only to see that there are two. All chosen files are merged,
      // and the suggested output lies beside the first. Closing either dialog ends with null.
      const [first, second] = files;
      if (!first || !second) return { error: wording("Choose at least two capture files") };
      const output = await shell.dialogs.saveFile({
        path: join(dirname(first), "merged.pcapng"),
        filters: [{ name: CAPTURES.name, extensions: ["pcapng"] }],
      });
      return output ? wireshark.mergeAndOpen(files, output) : null;
    },
  } satisfies Partial<AppHandlers>;
}

/**
 * A missing file, broken JSON or a bare `null` in it all end in the `catch` and count as false.
 */
function savedUseProfile(file: string): boolean {
  try {
    return Boolean(JSON.parse(readFileSync(file, "utf8")).useProfile);
  } catch {
    return false;
  }
}
