/** Frames for the generator: from ready-made sets, capture files, Wireshark and saved lists. */

import { rm } from "node:fs/promises";
import { basename, join } from "node:path";
import type { ImportedFrames, Refused } from "../../core/shared/bridge.ts";
import { messageOf } from "../../core/shared/failure.ts";
import { wording } from "../../core/shared/wording.ts";
import * as pktgen from "../pktgen.ts";
import type { AppContext, AppHandlers } from "./context.ts";
import { loadFile } from "./loadfile.ts";
import { saveFile } from "./savefile.ts";

const MAX_CAPTURE_BYTES = 256 * 1024 * 1024;
/** Twice the longest list; a larger file would hold the application up. */
const MAX_LIST_BYTES = 16 * 1024 * 1024;

const ALL_FILES = { name: "All files", extensions: ["*"] };
const CONFIGURATION = { name: "Generator configuration", extensions: ["json"] };

const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");

/**
 * Serves both the file dialog and the hand-over. What goes wrong comes back as `error` and is not
 * thrown, so pktgenTakeImport still gets to its clean-up after a failed read.
 */
async function captureForGenerator(path: string): Promise<ImportedFrames | Refused> {
  try {
    const file = await loadFile(path, MAX_CAPTURE_BYTES);
    // loadFile gives either the bytes or a refusal, and only the refusal has an `error` property.
    // An error from readCapture is different: it travels along with the frames that were read.
    if ("error" in file) return file;
    const { frames, skipped, error, ifaces } = pktgen.readCapture(file);
    return {
      name: basename(path),
      error,
      skipped,
      ifaces: ifaces || 1,
      frames: frames.map(({ data, tsNs, preamble, iface = 0 }) => ({
        data: base64(data),
        tsNs: String(tsNs),
        preamble,
        iface,
      })),
    };
  } catch (error) {
    return { error: messageOf(error) };
  }
}

export function generatorHandlers({ shell, host, takeImport, isHandoff }: AppContext) {
  return {
    async pktgenFrameSet(id, setId) {
      const frames = await host.framesCall(id, "build", [setId]);
      // Null means that the host had no answer; an empty set is still a list and goes on as one.
      if (!frames) return null;
      const stamps = await host.framesCall(id, "stamps", [setId]);
      const mods = await host.framesCall(id, "mods", [setId]);
      // The three answers belong together by index. When stamps or mods are missing, the frames
      // still go out, with "0" and null in their place.
      return frames.map((data, index) => ({
        data: base64(data),
        tsNs: String(stamps?.[index] ?? 0),
        mods: mods?.[index] ?? null,
      }));
    },

    async pktgenOpenCapture() {
      const path = await shell.dialogs.openFile({
        filters: [{ name: "Capture files", extensions: ["pcap", "pcapng", "cap"] }, ALL_FILES],
      });
      return path ? captureForGenerator(path) : null;
    },

    async pktgenTakeImport() {
      // Taking the request also clears it, so a second call gets null and the same frames are not
      // imported twice.
      const request = takeImport();
      if (!request) return null;
      // Has to finish before the removal below, which is not waited for and whose failure is
      // ignored.
      const answer = await captureForGenerator(request.file);
      // A file that the user named stays.
      if (isHandoff(request.file)) rm(request.file).catch(() => {});
      // Spread after the answer, so it replaces the file's own name when the read went well.
      const name = answer.error ? {} : { name: "Wireshark" };
      return { ...answer, ...name, toPacketView: request.view };
    },

    async pktgenSaveConfig(config) {
      const path = await shell.dialogs.saveFile({
        path: join(shell.paths.documents, "generator.json"),
        filters: [CONFIGURATION],
      });
      if (!path) return false;
      // The reverse of what pktgenLoadConfig does: the page holds bytes as base64 and stamps as
      // decimal text, because a plain number is exact only up to 2^53. An empty stamp counts as 0.
      const frames = config.frames.map((frame) => ({
        ...frame,
        data: Buffer.from(frame.data, "base64"),
        tsNs: BigInt(frame.tsNs || 0),
      }));
      try {
        await saveFile(path, pktgen.configWrite({ ...config, frames }));
        return true;
      } catch (failure) {
        return { error: messageOf(failure) };
      }
    },

    async pktgenLoadConfig() {
      const path = await shell.dialogs.openFile({ filters: [CONFIGURATION, ALL_FILES] });
      if (!path) return null;
      try {
        const file = await loadFile(path, MAX_LIST_BYTES);
        if ("error" in file) return file;
        const config = pktgen.configRead(file.toString());
        if (!config) return { error: wording("This file is not a generator configuration") };
        const frames = config.frames.map((frame) => ({
          ...frame,
          data: base64(frame.data),
          tsNs: String(frame.tsNs),
        }));
        // `frames` comes last so that the encoded frames replace the raw ones in `config`.
        return { name: basename(path), ...config, frames };
      } catch (error) {
        return { error: messageOf(error) };
      }
    },
  } satisfies Partial<AppHandlers>;
}
