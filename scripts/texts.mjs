/**
 * The window's texts and their translations:
 *   node scripts/texts.mjs            what each language lacks, and what is wrong with its table
 *   node scripts/texts.mjs de         the texts that German lacks, by the file that shows them
 *   node scripts/texts.mjs de FILE    takes them from a filled in copy of that list
 *   node scripts/texts.mjs drop       drops the translations that the window no longer asks for
 *   node scripts/texts.mjs ask        runs the window's tests to see which short words it looks up
 */

import { spawnSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { ensureModules, fail, ROOT } from "./lib/prepare.mjs";

ensureModules();
const { collectTexts, LANGUAGES, missingFrom, readTable, rememberAsked, textFaults, writeTable } =
  await import("./lib/texts.mjs");

const [wanted, file] = process.argv.slice(2);
if (wanted === "ask") ask();
else if (wanted === "drop") drop();
else if (wanted === undefined) report();
else if (!LANGUAGES.includes(wanted)) fail(`Not a language: ${wanted}`);
else if (file) take(wanted, JSON.parse(readFileSync(file, "utf8")));
else console.log(JSON.stringify(missingFrom(wanted), null, 2));

function report() {
  const texts = collectTexts();
  console.log(`${texts.size} texts`);
  let left = 0;
  let lacking;
  for (const language of LANGUAGES) {
    const table = readTable(language);
    const missing = [...texts.keys()].filter((text) => !Object.hasOwn(table, text));
    const unasked = Object.keys(table).filter((text) => !texts.has(text));
    console.log(`${language}: ${missing.length} missing, ${unasked.length} no longer asked for`);
    for (const text of unasked) console.log(`  ${JSON.stringify(text)}`);
    left += unasked.length;
    if (missing.length > 0) lacking ??= language;
  }
  if (left > 0) console.log("Those no longer asked for stay until 'node scripts/texts.mjs drop'.");
  if (lacking) {
    console.log(
      `'node scripts/texts.mjs ${lacking} > FILE' lists what is missing. Fill it in, and ` +
        `'node scripts/texts.mjs ${lacking} FILE' takes it.`,
    );
  }
  const faults = textFaults();
  if (faults.length > 0) fail(faults.join("\n"));
}

function take(language, filled) {
  const entries = Object.values(filled).flatMap((group) => Object.entries(group));
  const done = entries.filter(([, value]) => value !== "");
  writeTable(language, { ...readTable(language), ...Object.fromEntries(done) });
  report();
}

function drop() {
  const texts = collectTexts();
  for (const language of LANGUAGES) {
    const entries = Object.entries(readTable(language));
    writeTable(language, Object.fromEntries(entries.filter(([text]) => texts.has(text))));
  }
  report();
}

function ask() {
  const folder = mkdtempSync(join(tmpdir(), "kelvane-texts-"));
  const found = join(folder, "asked");
  spawnSync(join(ROOT, "node_modules/.bin/vitest"), ["run", "test/window"], {
    cwd: ROOT,
    stdio: "inherit",
    env: { ...process.env, KELVANE_ASKED_TEXTS: found },
  });
  if (!existsSync(found)) fail("The window's tests did not run.");
  rememberAsked(readFileSync(found, "utf8").trim().split("\n").map(JSON.parse));
  rmSync(folder, { recursive: true });
  report();
}
