/** The page's files, served to the browser under a made-up origin. Nothing else can be requested. */

import { readFile } from "node:fs/promises";
import { extname, join, normalize, sep } from "node:path";
import type { CDPSession, Protocol } from "puppeteer-core";
import type { LongLists } from "./longlists.ts";
import { ORIGIN } from "./page/messages.ts";

/**
 * Answers the page's requests from one folder or with rows of the long lists, by pausing the
 * requests of the session. pathOf decides first whether a request is answered at all; then the
 * lists are asked, and only an address they have no rows for is read from disk. What cannot be
 * read gets a 404.
 */
const TYPES: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".map": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
};

interface PageDuties {
  /** Nothing is served before it. */
  readonly from: Promise<unknown>;
  onMissingPage(path: string): void;
}

export async function servePageFiles(
  session: CDPSession,
  folder: string,
  lists: LongLists,
  { from, onMissingPage }: PageDuties,
): Promise<void> {
  // Has to be in place before Fetch.enable, or a request paused in between would get no answer.
  session.on("Fetch.requestPaused", async ({ requestId, request, resourceType }) => {
    const path = pathOf(request, folder);
    try {
      await from;
      if (path === null) {
        // Aborting leaves the page where it is; any other failure would replace it.
        await session.send("Fetch.failRequest", { requestId, errorReason: "Aborted" });
        return;
      }
      const rows = lists.next(request.url);
      const body = rows === null ? await readFile(path).catch(() => null) : Buffer.from(rows);
      // An empty file is still a Buffer and counts as found; only a failed read gives null.
      if (!body && resourceType === "Document") onMissingPage(path);
      await session.send("Fetch.fulfillRequest", {
        requestId,
        responseCode: body ? 200 : 404,
        responseHeaders: [
          { name: "Content-Type", value: TYPES[extname(path)] ?? "application/octet-stream" },
          { name: "Cache-Control", value: "no-store" },
        ],
        body: body?.toString("base64") ?? "",
      });
    } catch {
      // The page went away in the meantime.
    }
  });
  await session.send("Fetch.enable", { patterns: [{ urlPattern: "*" }] });
}

/**
 * Null makes the request fail. The path is decoded before it is normalized, so an encoded ".." is
 * resolved before the comparison, and the separator keeps /srv/page-old from passing for
 * /srv/page. The folder itself must be normalized and end without a separator, or nothing matches.
 */
function pathOf({ url, method }: Protocol.Network.Request, folder: string): string | null {
  const { origin, pathname } = new URL(url);
  if (origin !== ORIGIN || method !== "GET") return null;
  try {
    const path = normalize(join(folder, decodeURIComponent(pathname)));
    return path.startsWith(folder + sep) ? path : null;
  } catch {
    return null;
  }
}
