/*
 * Holds the imports of the source tree to a fixed direction by reading the programs as text. A
 * table names the parts of the tree, the places each one holds and the places it may import from.
 * Program files under src and sim are looked up there, their relative imports are turned into
 * paths from the application's root, and each one outside the permitted places becomes a sentence.
 * A second check uses the same file list and import reader to keep the window's pages apart. Both
 * compare their sentences with an empty list, so a failure prints the whole list.
 */
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { expect, it } from "vitest";
import { appRoot } from "../src/core/basics/approot.ts";

/**
 * Permission is not handed on: a part that may import another gets nothing of what that one
 * imports unless it names it too. Narrow parts must stand before wide ones in the table. If
 * src/core came before src/core/shared, the shared files would fall to it and could import device
 * access.
 */
interface Part {
  readonly is: string;
  /** Folders, and files without their ending. */
  readonly holds: readonly string[];
  /** What it may import beside itself. */
  readonly imports: readonly string[];
}

const PURE = "src/core/shared";
const inWindow = (name: string) => `src/renderer/js/${name}`;
const DISSECTION = ["dissect", "dissect_more", "dissect_proto"].map(inWindow);
const BASICS = "src/core/basics";
const DEVICE_ACCESS = ["src/main/capture", "src/main/device"];
/**
 * The part that holds these stands before the device host's, so src/main/devicehost/messages.ts is
 * not counted as the host's own although it lies in its folder.
 */
const BETWEEN_PROCESSES = ["src/main/devicehost/messages", "src/main/wire"];

/** The map of the source tree. The first part that holds a file is the file's own. */
const MAP: readonly Part[] = [
  {
    is: "pure code: what all programs know of units, readings and each other, the window included",
    holds: [PURE],
    imports: [],
  },
  {
    is: "dissection: takes a frame apart into its protocols and fields",
    holds: DISSECTION,
    imports: [PURE],
  },
  {
    is: "frame editing: types a field or exchanges a header, every length and checksum following",
    holds: ["fieldcols", "frameedit", "headers", "payloadlayers"].map(inWindow),
    imports: [PURE, ...DISSECTION],
  },
  {
    is: "charts: draw what a page hands them, in the window's words and colours",
    holds: [inWindow("chart")],
    imports: [
      PURE,
      ...["i18n", "locale", "phrases", "clocksetback", "ui/cards", "ui/element", "ui/theme"].map(
        inWindow,
      ),
    ],
  },
  {
    is: "the window: its pages and all they draw; it reaches the rest through the bridge alone",
    holds: ["src/renderer"],
    imports: [PURE],
  },
  {
    is: "the bridge: puts the application process's methods into the window",
    holds: ["src/main/bridge"],
    imports: [PURE, "src/shell/page"],
  },
  {
    is: "the shell's own code in the window: file dialogs, keys and menus",
    holds: ["src/shell/page"],
    imports: [PURE, "src/shell/filefilter"],
  },
  {
    is: "the shell: the window, dialogs and theme, had from an installed browser",
    holds: ["src/shell"],
    imports: [PURE, BASICS],
  },
  {
    is: "basics of every program outside the window: its folder, temporary files, slow disks, native calls, locks and notes on units",
    holds: [BASICS],
    imports: [PURE],
  },
  {
    is: "how the application process and the device host speak to each other",
    holds: BETWEEN_PROCESSES,
    imports: [PURE],
  },
  {
    is: "the application process: opens the window, answers its calls, keeps files and Wireshark; never opens a unit",
    holds: [
      "src/main/main",
      "src/main/app",
      "src/main/cmdhost",
      "src/main/firmware",
      "src/main/fwseal",
      "src/main/netadapter",
      "src/main/pktgen",
      "src/main/wireshark",
    ],
    imports: [PURE, BASICS, ...BETWEEN_PROCESSES, "src/shell"],
  },
  {
    is: "device access: the device library's calls, and above them the units with their registers",
    holds: DEVICE_ACCESS,
    imports: [PURE, BASICS],
  },
  {
    is: "the device host: the one process that opens the units; reads them once a second and works on them",
    holds: [
      "src/main/devicehost",
      "src/main/features",
      "src/main/frames",
      "src/main/pcapngcheck",
      "src/main/protoframes",
      "src/main/protoframes_app",
      "src/main/protoframes_more",
      "src/main/selftest",
      "src/main/streamlink",
    ],
    imports: ["src/core", ...DEVICE_ACCESS, ...BETWEEN_PROCESSES],
  },
  {
    is: "work on units that the device host shares with the command line",
    holds: ["src/core"],
    imports: DEVICE_ACCESS,
  },
  {
    is: "the command line: opens the units by itself, without the application",
    holds: ["src/cli"],
    imports: [
      "src/core",
      ...DEVICE_ACCESS,
      ...["fwseal", "pktgen", "selftest", "streamlink", "wireshark"].map(
        (name) => `src/main/${name}`,
      ),
      "package.json",
    ],
  },
  {
    is: "the simulated units, which take the place of the device library",
    holds: ["sim"],
    imports: ["src/core", ...DEVICE_ACCESS],
  },
];

/**
 * Takes only double-quoted paths that begin with a dot, after from, import or import(. Packages
 * and node: modules therefore never reach the map.
 */
const IMPORT = /(?:\bfrom\s+|\bimport\s*\(?\s*)"(\.[^"]+)"/g;

/**
 * A place matches as itself, as a .ts file or as a folder. The slash in the last case matters:
 * src/main/app holds src/main/app/x.ts, but not src/main/approot.ts.
 */
const isIn = (file: string, places: readonly string[]) =>
  places.some((place) => file === place || file === `${place}.ts` || file.startsWith(`${place}/`));

function programs(folder: string): string[] {
  // Names come back relative to the folder, so the folder is put in front again to make them
  // comparable with the map. Tests, benches and paths containing "testing" are left out and may
  // import what they like.
  return readdirSync(join(appRoot(), folder), { recursive: true, encoding: "utf8" })
    .filter((name) => /\.ts$/.test(name) && !/\.(test|bench)\.ts$|testing/.test(name))
    .map((name) => `${folder}/${name}`);
}

function importsOf(file: string): string[] {
  const text = readFileSync(join(appRoot(), file), "utf8");
  // Resolves against the importing file's folder: "../core/x.ts" in src/main/app.ts becomes
  // src/core/x.ts.
  return [...text.matchAll(IMPORT)].map(([, path = ""]) =>
    relative(appRoot(), join(appRoot(), dirname(file), path)),
  );
}

it("dependencies point one way", () => {
  const wrong = [...programs("src"), ...programs("sim")].flatMap((file) => {
    const part = MAP.find(({ holds }) => isIn(file, holds));
    // flatMap takes a lone string as one entry, so a new file without a part fails the test by
    // name.
    if (!part) return `${file} is not on the map`;
    return importsOf(file)
      .filter((path) => !isIn(path, [...part.holds, ...part.imports]))
      .map((path) => `${file} imports ${path}, but is in ${part.is}`);
  });
  expect(wrong).toEqual([]);
});

it("no page takes anything from another page", () => {
  const pages = "src/renderer/js/pages/";
  // Cuts at the first slash or drops the ending, so tunnel.ts and tunnel/rows.ts both give
  // "tunnel" and may import each other.
  const pageOf = (path: string) => path.slice(pages.length).replace(/(\.ts|\/.*)$/, "");
  const wrong = programs("src/renderer/js/pages").flatMap((file) =>
    importsOf(file)
      .filter((path) => path.startsWith(pages))
      .filter((path) => pageOf(path) !== pageOf(file))
      .map((path) => `${file} imports ${path}`),
  );
  expect(wrong).toEqual([]);
});
