// Builds the simulated device library: one object a file, in parallel and only where something
// changed, then the library and two more for the tests of its loading: an old one, which has only
// the functions that every library has, and a broken one, which lacks one of them.

import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { availableParallelism } from "node:os";
import { basename, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const SOURCE = dirname(fileURLToPath(import.meta.url));
const BUILD = join(SOURCE, "build");
const OBJECTS = join(BUILD, "objects");
const APPLE = process.platform === "darwin";
const LIBRARY = APPLE ? "libKelvaneAPI.dylib" : "libKelvaneAPI.so";
const COMPILER = process.env.CXX || (APPLE ? "clang++" : "g++");
const FLAGS = [
  "-std=c++17",
  "-O2",
  "-g1",
  "-Wall",
  "-Wextra",
  "-fPIC",
  "-fvisibility=hidden",
  "-fno-exceptions",
  "-pthread",
];

/** A mark of the headers that lay out the shared state, so that different builds never share it. */
function layoutMark() {
  const headers = readdirSync(SOURCE).filter((name) => name.endsWith(".h"));
  const mark = createHash("sha256");
  for (const name of headers.sort()) mark.update(readFileSync(join(SOURCE, name)));
  return mark.digest("hex").slice(0, 8);
}
FLAGS.push(`-DKELVANE_LAYOUT="${layoutMark()}"`);

// Builds may run side by side: everything is written under a name of its own first.
const unfinished = (path) => `${path}.${process.pid}`;

function run(args) {
  return new Promise((resolve, reject) => {
    const compiler = spawn(COMPILER, args, { stdio: ["ignore", "inherit", "inherit"] });
    compiler.on("error", reject);
    compiler.on("exit", (code) =>
      code === 0 ? resolve() : reject(new Error(`${COMPILER} failed on ${basename(args.at(-1))}`)),
    );
  });
}

const changed = (path) => statSync(path).mtimeMs;

/**
 * Whether the object is older than its source, a header it includes, or this script, or was made in
 * another checkout.
 */
function isStale({ object, source }) {
  const rule = `${object}.d`;
  if (!existsSync(object) || !existsSync(rule)) return true;
  const made = changed(object);
  const inputs = readFileSync(rule, "utf8")
    .replace(/^.*?: /s, "")
    .split(/[\s\\]+/)
    .filter(Boolean);
  return (
    !inputs.includes(source) ||
    [...inputs, fileURLToPath(import.meta.url)].some(
      (input) => !existsSync(input) || changed(input) > made,
    )
  );
}

async function compile({ object, source, flags = [] }) {
  const made = unfinished(object);
  const rule = unfinished(`${object}.d`);
  const begun = new Date();
  await run([...FLAGS, ...flags, "-MMD", "-MF", rule, "-o", made, "-c", source]);
  // A source that changed while it was compiled must count as newer.
  utimesSync(made, begun, begun);
  renameSync(rule, `${object}.d`);
  renameSync(made, object);
}

async function compileAll(jobs) {
  const waiting = jobs.filter(isStale);
  const worker = async () => {
    for (let job = waiting.shift(); job; job = waiting.shift()) await compile(job);
  };
  const done = await Promise.allSettled(Array.from({ length: availableParallelism() }, worker));
  const failed = done.find((result) => result.status === "rejected");
  if (failed) throw failed.reason;
}

/** The exported names, from the table of functions in api.h. */
function exportedNames(wanted) {
  const header = readFileSync(join(SOURCE, "api.h"), "utf8");
  const functions = [...header.matchAll(/^ {2}F\((Required|Optional), [^,]+, (\w+),/gm)]
    .filter(([, bound, name]) => wanted(bound, name))
    .map(([, , name]) => `KelvaneAPI${name}`);
  const control = [...header.matchAll(/^KELVANE_EXPORT \w+ (KelvaneSim\w+)/gm)].map((m) => m[1]);
  return [...functions, "KelvaneApiDeviceListFree", ...control];
}

async function link(folder, objects, names) {
  mkdirSync(folder, { recursive: true });
  const library = join(folder, LIBRARY);
  const list = join(folder, "exports");
  const text = APPLE
    ? names.map((name) => `_${name}\n`).join("")
    : `{ global: ${names.join("; ")}; local: *; };\n`;
  const sameNames = existsSync(list) && readFileSync(list, "utf8") === text;
  if (sameNames && existsSync(library)) {
    const made = changed(library);
    if (objects.every((object) => changed(object) <= made)) return;
  }
  const newList = unfinished(list);
  writeFileSync(newList, text);
  const made = unfinished(library);
  // Never unloaded: the thread of a capture to disk may still write while its process ends.
  const elf = ["-Wl,-Bsymbolic", "-Wl,-z,defs,-z,nodelete", `-Wl,--version-script=${newList}`];
  const kind = APPLE
    ? ["-dynamiclib", `-Wl,-exported_symbols_list,${newList}`]
    : ["-shared", ...elf];
  await run([...kind, "-pthread", "-o", made, ...objects]);
  renameSync(newList, list);
  renameSync(made, library);
}

const sources = readdirSync(SOURCE).filter((name) => name.endsWith(".cpp"));
const jobs = sources.map((name) => ({
  source: join(SOURCE, name),
  object: join(OBJECTS, name.replace(/\.cpp$/, ".o")),
}));
const edition = jobs.find((job) => basename(job.source) === "edition.cpp");
const oldEdition = {
  source: edition.source,
  object: join(OBJECTS, "edition-old.o"),
  flags: ["-DKELVANE_OLD_EDITION"],
};

try {
  mkdirSync(OBJECTS, { recursive: true });
  await compileAll([...jobs, oldEdition]);
  const objects = jobs.map((job) => job.object);
  const oldObjects = objects.map((object) =>
    object === edition.object ? oldEdition.object : object,
  );
  await Promise.all([
    link(
      BUILD,
      objects,
      exportedNames(() => true),
    ),
    link(
      join(BUILD, "old"),
      oldObjects,
      exportedNames((bound) => bound === "Required"),
    ),
    link(
      join(BUILD, "broken"),
      objects,
      exportedNames((_, name) => name !== "SetMarker"),
    ),
  ]);
} catch (error) {
  process.stderr.write(`${error.message}\n`);
  process.exitCode = 1;
}
