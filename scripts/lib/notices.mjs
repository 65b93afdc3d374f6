/*
 * Turns npm's record of installed packages into one text file, a block of facts and licence texts
 * for each package, with ruled lines between.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ROOT } from "./prepare.mjs";

const LICENCE = /^(licen[cs]e|copying|notice)/i;
const RULE = "=".repeat(78);

/** The licences of all packages that run in the Manager, in the one file that the window opens. */
export function writeNotices() {
  const installed = readFileSync(join(ROOT, "node_modules/.package-lock.json"), "utf8");
  // Keys are folders relative to ROOT, such as node_modules/esbuild; one that is absent is
  // skipped, since notice would throw on reading its package.json.
  const notices = Object.entries(JSON.parse(installed).packages)
    .filter(([path, { dev }]) => !dev && existsSync(join(ROOT, path)))
    .map(([path]) => notice(join(ROOT, path)));
  const head = "The Kelvane Manager contains the following packages, under these licences.\n";
  writeFileSync(join(ROOT, "THIRD-PARTY-NOTICES.txt"), [head, ...notices].join(`\n${RULE}\n`));
}

function notice(folder) {
  const about = JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
  const { name, version, license, author, homepage } = about;
  // npm allows the author as an object or a string; without one, the filter below drops the line.
  const by = typeof author === "object" ? author.name : author;
  const texts = readdirSync(folder)
    .filter((file) => LICENCE.test(file))
    .map((file) => readFileSync(join(folder, file), "utf8").trim());
  const facts = [`${name} ${version}`, `Licence: ${license}`, by && `Author: ${by}`, homepage];
  return `${[facts.filter(Boolean).join("\n"), ...texts].join("\n\n")}\n`;
}
