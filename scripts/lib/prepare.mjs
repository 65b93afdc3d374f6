import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync, readdirSync, statSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fileURLToPath } from "node:url";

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

/** What the project needs of the system: the programs that tell whether it is there, and its package. */
const SYSTEM = {
  browser: {
    programs: ["chromium", "google-chrome", "chrome", "microsoft-edge"],
    package: "chromium",
  },
  compiler: { programs: ["g++", "clang++"], package: "g++" },
  tshark: { programs: ["tshark"], package: "tshark" },
  pdf: { programs: ["pdftotext"], package: "poppler-utils" },
  chineseFont: {
    files: ["/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc"],
    package: "fonts-noto-cjk",
  },
};

function onPath(program) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

function isThere(need) {
  return need.files?.some(existsSync) || need.programs?.some(onPath) || false;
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

/** Installs the packages of the lock file when they are missing or older than it. */
export function ensureModules() {
  const installed = join(ROOT, "node_modules/.package-lock.json");
  const wanted = join(ROOT, "package-lock.json");
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(wanted).mtimeMs) return;
  process.stderr.write("Installing the packages…\n");
  run("npm", ["ci", "--no-audit", "--no-fund", "--loglevel=error"], {
    stdio: ["ignore", 2, 2],
    shell: process.platform === "win32",
  });
}

/** Installs the system's packages named, or says in one line what to install. */
export function ensureSystem(...names) {
  const missing = names.map((name) => SYSTEM[name]).filter((need) => !isThere(need));
  if (missing.length === 0) return;
  const packages = missing.map((need) => need.package);
  if (process.platform !== "linux" || !onPath("apt-get")) {
    // Fonts alone never keep the program from running.
    const programs = missing.filter((need) => need.programs).map((need) => need.programs[0]);
    if (programs.length > 0) fail(`Please install ${programs.join(" and ")} first.`);
    return;
  }
  if (process.getuid?.() !== 0) {
    fail(`Missing packages, please run: sudo apt-get install ${packages.join(" ")}`);
  }
  process.stderr.write(`Installing ${packages.join(", ")}…\n`);
  const quiet = {
    stdio: ["ignore", "ignore", 2],
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
  };
  run("apt-get", ["update", "-qq"], quiet);
  run("apt-get", ["install", "-y", "-qq", ...packages], quiet);
}
