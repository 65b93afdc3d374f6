import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { homedir } from "node:os";
import { basename, join } from "node:path";
import { fileURLToPath } from "node:url";
import { mirror } from "./mirror.mjs";

/** The project's folder. */
export const ROOT = fileURLToPath(new URL("../..", import.meta.url));

/** When the newest source in the folder was changed. */
export function newest(folder) {
  let time = 0;
  for (const entry of readdirSync(folder, { withFileTypes: true })) {
    if (entry.name === "build" || entry.name.endsWith(".test.ts")) continue;
    const path = join(folder, entry.name);
    time = Math.max(time, entry.isDirectory() ? newest(path) : statSync(path).mtimeMs);
  }
  return time;
}

/** Runs a program in the project's folder and ends this one when it fails. */
export function run(program, args, options = {}) {
  const done = spawnSync(program, args, { cwd: ROOT, stdio: "inherit", ...options });
  if (done.error) fail(`${program}: ${done.error.message}`);
  if (done.status !== 0) process.exit(done.status ?? 1);
}

export function fail(sentence) {
  process.stderr.write(`${sentence}\n`);
  process.exit(1);
}

/** What the scripts write in the project's folder. */
const MADE = ["node_modules", "dist", "sim/build"];
const COPY = join(homedir(), ".cache/kelvane-manager");

function isWritable(path) {
  try {
    accessSync(path, constants.W_OK);
    return true;
  } catch {
    return false;
  }
}

/**
 * Whoever is about to write into the project's folder calls this first. Where this user may not, the
 * same script runs in a copy of the folder instead, and this process ends with it.
 */
export function needFolder() {
  const made = MADE.map((folder) => join(ROOT, folder)).filter(existsSync);
  if ([ROOT, ...made].every(isWritable)) return;
  process.stderr.write(`You cannot write to ${ROOT}: using a copy of it, ${COPY}\n`);
  try {
    mirror(ROOT, COPY, [".git", "node_modules", "dist", "build", "THIRD-PARTY-NOTICES.txt"]);
  } catch (error) {
    fail(`The copy cannot be made: ${error.message}`);
  }
  const [, script, ...args] = process.argv;
  run(process.execPath, [join(COPY, "scripts", basename(script)), ...args], { cwd: process.cwd() });
  process.exit(0);
}

/** Whether this Node.js is one of a range such as "^20.19.0 || >=22.12.0". */
function isAmong(range) {
  const [major, minor] = process.versions.node.split(".").map(Number);
  return range.split(" || ").some((part) => {
    const [least, from] = part.match(/\d+/g).map(Number);
    return major === least ? minor >= from : major > least && part.startsWith(">=");
  });
}

/** Installs the packages of the lock file when they are missing or older than it. */
export function ensureModules() {
  // An older one leaves out packages, which a newer one would go on without.
  const { engines } = JSON.parse(readFileSync(join(ROOT, "package.json"), "utf8"));
  if (!isAmong(engines.node)) {
    const wanted = engines.node.match(/\d+\.\d+/g).join(", ");
    fail(`Node.js ${process.version} is too old: please install ${wanted} or newer.`);
  }
  const installed = join(ROOT, "node_modules/.package-lock.json");
  const wanted = join(ROOT, "package-lock.json");
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(wanted).mtimeMs) return;
  needFolder();
  process.stderr.write("Installing the packages…\n");
  run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"], {
    stdio: ["ignore", 2, 2],
    shell: process.platform === "win32",
  });
}
