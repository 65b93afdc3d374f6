import { accessSync, constants, existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import { fail, run } from "./prepare.mjs";

/** What the project needs of the system: the programs that tell whether it is there, and its package. */
const SYSTEM = {
  compiler: { programs: [process.platform === "darwin" ? "clang++" : "g++"], package: "g++" },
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

/** Installs the system's packages named, or says in one line what to install. */
export function ensureSystem(...names) {
  const missing = names.map((name) => SYSTEM[name]).filter((need) => !isThere(need));
  if (missing.length === 0) return;
  const packages = missing.map((need) => need.package);
  if (mayInstall()) {
    installPackages(packages);
  } else if (hasPackages()) {
    fail(`Missing packages, please run: sudo apt-get install ${packages.join(" ")}`);
  } else {
    // Fonts alone never keep the program from running.
    const programs = missing.filter((need) => need.programs).map((need) => need.programs[0]);
    if (programs.length > 0) fail(`Please install ${programs.join(" and ")} first.`);
  }
}

const hasPackages = () => process.platform === "linux" && onPath("apt-get");

export const mayInstall = () => hasPackages() && process.getuid() === 0;

export function installPackages(packages) {
  process.stderr.write(`Installing ${packages.join(", ")}…\n`);
  const quiet = {
    stdio: ["ignore", "ignore", 2],
    env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" },
  };
  run("apt-get", ["update", "-qq"], quiet);
  run("apt-get", ["install", "-y", "-qq", ...packages], quiet);
}
