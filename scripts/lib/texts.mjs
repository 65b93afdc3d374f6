/**
 * The window's texts: which there are, and what is wrong with a language's table of them.
 *
 * Those from behind the window are marked with `wording`. Most of its own are recognised where they
 * are written. Short words that could as well be a key or a style ("on", "running") are not: those
 * the window's tests show, when it looks them up.
 */

import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
// the parser that the test runner reads the code with
import { parseAst } from "rolldown/parseAst";
import { ROOT } from "./prepare.mjs";

export const LANGUAGES = ["de", "es", "fr", "zh"];

const SOURCE = join(ROOT, "src");
const FOLDER = join(SOURCE, "renderer/js/i18n");
const ASKED_FILE = join(FOLDER, "asked.json");
const tableFile = (language) => join(FOLDER, `${language}.json`);

const readJson = (path) => JSON.parse(readFileSync(path, "utf8"));
const writeJson = (path, value) => writeFileSync(path, `${JSON.stringify(value, null, 2)}\n`);

export const readTable = (language) =>
  existsSync(tableFile(language)) ? readJson(tableFile(language)) : {};

/** Sorted, so that a new text is one new line in each table, wherever the source says it. */
export function writeTable(language, table) {
  const entries = Object.entries(table).sort(([a], [b]) => (a < b ? -1 : 1));
  writeJson(tableFile(language), Object.fromEntries(entries));
}

/** Keeps of the texts that the window looked up those that the source alone does not tell. */
export function rememberAsked(asked) {
  const told = collectTexts([]);
  const more = [...collectTexts([...readJson(ASKED_FILE), ...asked]).keys()].filter(
    (text) => !told.has(text),
  );
  writeJson(ASKED_FILE, more.sort());
}

/** The languages whose tables the window carries: those have to be complete. */
export function offered() {
  const module = readFileSync(join(SOURCE, "renderer/js/i18n.ts"), "utf8");
  return LANGUAGES.filter((language) => module.includes(`["${language}", "`));
}

const NOT_SOURCE = /\.(test|bench|d)\.ts$|\/testing\//;
const WINDOW = /^renderer\//;
/** Shown as they are in every language, but for refusals: names of protocol fields, and drawings. */
const NOT_WORDING = /^renderer\/js\/(dissect\/|dissect_|icons|opts|i18n)/;

/** What `el` looks up by itself. */
const TRANSLATED = /^(text|title|placeholder)$/;
const CODE_PROPERTIES = new Set("class className html type key icon id src href".split(" "));
const CODE_CALLS =
  /^(fromHex|querySelector(All)?|closest|matches|matchMedia|isOn|addEventListener|getContext|readStored|writeStored|startsWith|endsWith|includes|split|mark|warn|setBits|within|silence|icon|drawing)$/;
const IDENTIFIER = /^[A-Za-z\d]+([a-z\d][A-Z]|_)\w*$/;
const FIGURE = /^\W?[\d. ]+([nµm]s|[KMGT]?b\/s)$|^[\w-]+(\.[\w-]+)+$/i;
/** Markup, selectors and styles. */
const CODE = /^[<.]\w|:(is|not)\(|^\w+: \w+;/;
const hasWords = (text) =>
  /\p{L}{2}|\d \p{L}/u.test(text) && !FIGURE.test(text) && !CODE.test(text);
const readsAsWording = (text) =>
  (/\p{L}.*\s.*\p{L}/su.test(text) || /^\p{Lu}\p{L}+/u.test(text)) && !IDENTIFIER.test(text);

/** Behind the window, a text is one that is marked; within it, most are recognised. */
function isText(text, { path, call, property, first }, known) {
  if (call === "wording") return true;
  if (!WINDOW.test(path) || !hasWords(text)) return false;
  if (NOT_WORDING.test(path) && property !== "error") return false;
  if (call === "el" && TRANSLATED.test(property)) return true;
  if (known.has(text) || property === "word" || (call === "t" && first && !property)) return true;
  return readsAsWording(text) && !CODE_PROPERTIES.has(property) && !CODE_CALLS.test(call ?? "");
}

const BEHIND = /^(core|main)\//;
/** Where the window shows what is written behind it: a text without a mark was forgotten there. */
const TOLD = /^(error|event|failure|why)$/;
const TELLS = /^(logEvent|skip|check|checkOr|note)$/;
/** Why something cannot be done, where a function answers it or a constant holds it. */
const REFUSAL = /^[a-z]+ \w+ \w/i;

function seemsShown(text, { path, call, property }) {
  const isAbbreviation = !/\p{Ll}/u.test(text);
  if (!BEHIND.test(path) || isAbbreviation || !readsAsWording(text)) return false;
  if (property === "answer") return REFUSAL.test(text);
  return property ? TOLD.test(property) : TELLS.test(call);
}

/** Calls `found` with each text in the syntax tree, and with what stands around it. */
function eachText(node, around, found) {
  if (Array.isArray(node)) {
    for (const each of node) eachText(each, around, found);
    return;
  }
  if (!node || typeof node !== "object") return;
  const { type = "" } = node;
  if (type.startsWith("TS") && !/^TS(As|Satisfies|NonNull)Expression$/.test(type)) return;
  if (/^(Import|Export(Named|All))/.test(type) && node.source) return;
  if (type === "Literal" && typeof node.value === "string") return found(node.value, around);
  if (type === "TemplateLiteral" && node.expressions.length === 0) {
    return found(node.quasis[0].value.cooked, around);
  }
  if (type === "BinaryExpression" && /[=<>]|in/.test(node.operator)) return;
  if (type === "SwitchCase") return eachText(node.consequent, around, found);
  if (type === "ReturnStatement" || node.init?.type === "Literal") {
    return eachText(node.argument ?? node.init, { ...around, property: "answer" }, found);
  }
  if (type === "AssignmentExpression") {
    return eachText(node.right, { ...around, property: node.left.property?.name }, found);
  }
  if (type === "Property") {
    return eachText(node.value, { ...around, property: node.key.name ?? node.key.value }, found);
  }
  if (type === "CallExpression" || type === "NewExpression") {
    const call = node.callee.name ?? node.callee.property?.name;
    eachText(node.callee, around, found);
    node.arguments.forEach((argument, at) => {
      eachText(argument, { ...around, call, property: undefined, first: at === 0 }, found);
    });
    return;
  }
  for (const child of Object.values(node)) eachText(child, around, found);
}

/** Each text in the source with what stands around it; the window's first, they say best where it is seen. */
const WRITTEN = writtenTexts();

function writtenTexts() {
  const written = [];
  const files = readdirSync(SOURCE, { recursive: true })
    .map((path) => path.replaceAll("\\", "/"))
    .filter((path) => path.endsWith(".ts") && !NOT_SOURCE.test(path))
    .sort((a, b) => WINDOW.test(b) - WINDOW.test(a) || (a < b ? -1 : 1));
  for (const path of files) {
    const { body } = parseAst(readFileSync(join(SOURCE, path), "utf8"), { lang: "ts" });
    eachText(body, { path }, (text, around) => written.push([text, around]));
  }
  return written;
}

/** Every text of the window, in the order of the source, with the first file that holds it. */
export function collectTexts(asked = readJson(ASKED_FILE)) {
  const known = new Set(asked);
  const texts = new Map();
  for (const [text, around] of WRITTEN) {
    if (!texts.has(text) && isText(text, around, known)) texts.set(text, around.path);
  }
  return texts;
}

const sorted = (text, pattern) => JSON.stringify((text.match(pattern) ?? []).sort());
const same = (pattern) => (key, value) => sorted(key, pattern) === sorted(value, pattern);
const lacks = (pattern) => (_, value) => !pattern.test(value.replace(/<\/?b>/g, ""));
const FULL_WIDTH = "，。：；？（）、";

/** What a translation keeps of its text, in every language. */
const KEPT = [
  ["is empty", (_, value) => value.trim() !== ""],
  ["has other placeholders", same(/\{\w+\}/g)],
  ["has other line breaks", same(/\n/g)],
  ["has other markup", same(/<\/?b>/g)],
  ["marks other words bold", same(/<b>\{\w+\}<\/b>/g)],
  ["ends with another blank", (key, value) => /\s$/.test(key) === /\s$/.test(value)],
];

const sameStart = [
  "begins with other blanks or marks",
  (key, value) => startOf(key) === startOf(value),
];
const startOf = (text) => /^[\s,.(-]*/.exec(text)[0];
/** The last sign of a sentence, and how the language writes it. */
const endsAlike = (marks = {}) => [
  "ends with another mark",
  (key, value) => {
    const mark = /\s.*([.:?…])$/s.exec(key)?.[1];
    return !mark || value.endsWith(marks[mark] ?? mark);
  },
];
const noBlankBeforeMark = ["has a blank before a mark", lacks(/[\p{L}\d})] [:;?!](\s|$)/u)];
const noEnglishMarks = ["has a typographic apostrophe or an en dash", lacks(/[’–]/)];

const RULES = {
  de: [sameStart, endsAlike(), noBlankBeforeMark, noEnglishMarks],
  es: [
    sameStart,
    endsAlike(),
    noBlankBeforeMark,
    noEnglishMarks,
    [
      "opens no question with ¿",
      (_, value) => !/\p{L}[^¿]*\S\?(\s|\)|$)/u.test(value.replace(/¿[^?]*\?/g, "")),
    ],
  ],
  fr: [
    [
      "begins with other blanks or marks",
      (key, value) => startOf(key) === startOf(value) || /^:/.test(key),
    ],
    endsAlike({ ":": "\u00a0:", "?": "\u00a0?" }),
    ["may end a line before a mark", lacks(/[\p{L}\d})%»] [:;?!»](\s|$)|« /u)],
    ["has no blank before a mark", lacks(/[\p{L}\d})»][:;?!](\s|$)/u)],
    ["has English quotation marks", (_, value) => !/["“”]\p{L}/u.test(value)],
  ],
  zh: [
    endsAlike({ ".": "。", ":": "：", "?": "？" }),
    [
      "begins with other blanks",
      (key, value) => /^ [(—-]/.test(key) || /^ */.exec(key)[0] === /^ */.exec(value)[0],
    ],
    ["has half-width marks", lacks(/[()!]|\p{Script=Han}[,.:;?]|[,;] ?\p{Script=Han}/u)],
    [
      "has a blank beside a full-width mark",
      lacks(new RegExp(`[${FULL_WIDTH}] | [${FULL_WIDTH}]`)),
    ],
    ["has a blank between characters", lacks(/\p{Script=Han} \p{Script=Han}/u)],
    [
      "lacks a blank between characters and letters",
      lacks(/\p{Script=Han}[A-Za-z\d]|[A-Za-z\d}]\p{Script=Han}/u),
    ],
  ],
};

/** What is wrong with the language's table, a sentence for each fault. */
export function faultsOf(language, table) {
  return Object.entries(table).flatMap(([key, value]) =>
    [...KEPT, ...RULES[language]]
      .filter(([, holds]) => !holds(key, value))
      .map(([fault]) => `${language}: ${JSON.stringify(value)} ${fault} (${JSON.stringify(key)})`),
  );
}

/** The texts that the language's table lacks, under the file that shows them. */
export function missingFrom(language) {
  const table = readTable(language);
  const missing = {};
  for (const [text, path] of collectTexts()) {
    if (Object.hasOwn(table, text)) continue;
    missing[path] ??= {};
    missing[path][text] = "";
  }
  return missing;
}

/** What the window seems to show from behind it, and no dictionary is asked to hold. */
const unmarked = (texts) =>
  WRITTEN.filter(([text, around]) => !texts.has(text) && seemsShown(text, around)).map(
    ([text, { path }]) => `src/${path} needs wording() around ${JSON.stringify(text)}`,
  );

/** What keeps the window's translations from being right; a table on its way may lack texts. */
export function textFaults() {
  const texts = collectTexts();
  const missing = offered().flatMap((language) => {
    const table = readTable(language);
    const lacking = [...texts.keys()].filter((text) => !Object.hasOwn(table, text));
    return lacking.map((text) => `${language} lacks ${JSON.stringify(text)}`);
  });
  return [
    ...unmarked(texts),
    ...missing,
    ...LANGUAGES.flatMap((language) => faultsOf(language, readTable(language))),
  ];
}
