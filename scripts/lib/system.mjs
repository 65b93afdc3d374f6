import { spawnSync } from "node:child_process";
import { accessSync, constants, existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fail, run } from "./prepare.mjs";

/**
 * What the project needs of the system: the programs that tell whether it is there, and its package.
 * Whoever has `named` another one answers for it himself.
 */
const SYSTEM = {
  compiler: {
    named: process.env.CXX,
    programs: [process.platform === "darwin" ? "clang++" : "g++"],
    package: "g++",
  },
  tshark: { programs: ["tshark"], package: "tshark" },
  pdf: { programs: ["pdftotext"], package: "poppler-utils" },
  browser: { programs: ["chromium"], package: "chromium" },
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
  return Boolean(need.named || need.files?.some(existsSync) || need.programs?.some(onPath));
}

/** Installs what is missing of these, or says in one line what to install. */
export function ensureSystem(...names) {
  const missing = names.map((name) => SYSTEM[name]).filter((need) => !isThere(need));
  if (missing.length === 0) return;
  const packages = missing.map((need) => need.package);
  const choice = missing.includes(SYSTEM.browser)
    ? " (in place of chromium, Google Chrome or Microsoft Edge will do)"
    : "";
  if (hasPackages() && process.getuid() === 0) {
    installPackages(packages);
  } else if (hasPackages()) {
    fail(`Missing packages, please run: sudo apt-get install ${packages.join(" ")}${choice}`);
  } else {
    // Fonts alone never keep the program from running.
    const programs = missing.filter((need) => need.programs).map((need) => need.programs[0]);
    if (programs.length > 0) fail(`Please install ${programs.join(" and ")} first${choice}.`);
  }
}

const hasPackages = () => process.platform === "linux" && onPath("apt-get");

function installPackages(packages) {
  process.stderr.write(`Installing ${packages.join(", ")}…\n`);
  const quiet = {
    stdio: ["ignore", "ignore", 2],
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
  };
  run("apt-get", ["update", "-qq"], quiet);
  const install = ["install", "-y", "-qq"];
  const browser = SYSTEM.browser.package;
  const others = packages.filter((name) => name !== browser);
  if (others.length > 0) run("apt-get", [...install, ...others], quiet);
  // Not every system has it. Whoever needs one then says which others will do.
  if (packages.includes(browser)) spawnSync("apt-get", [...install, browser], quiet);
}
