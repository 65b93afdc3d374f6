/**
 * The window's texts in the chosen language. English is written in the code and is the key of
 * every dictionary, so a text without an entry simply shows in English.
 */

import { filled, type Values } from "../../core/shared/filled.ts";
import { readStored, writeStored } from "./storage.ts";

type Dictionary = Readonly<Record<string, string>>;

type Language = readonly [
  code: string,
  label: string,
  load: () => Promise<{ default: Dictionary }>,
];

const ENGLISH: Language = ["en", "English", async () => ({ default: {} })];

/**
 * In the order of the language list. A table joins when it is complete, and has to stay so. It is a
 * sixth of the window's code: only the one that is spoken is read.
 */
const LANGUAGES: readonly Language[] = [
  ENGLISH,
  ["de", "Deutsch", () => import("./i18n/de.json", { with: { type: "json" } })],
  ["es", "Español", () => import("./i18n/es.json", { with: { type: "json" } })],
  ["fr", "Français", () => import("./i18n/fr.json", { with: { type: "json" } })],
  ["zh", "简体中文", () => import("./i18n/zh.json", { with: { type: "json" } })],
];

export const LANGS = LANGUAGES.map(([code, label]) => [code, label] as const);

const LANG_KEY = "kv.lang";

const language = (code: string | null): Language =>
  LANGUAGES.find((entry) => entry[0] === code) ?? ENGLISH;

let current = language(readStored(LANG_KEY));
let texts = await textsOf(current);
const listeners: (() => void)[] = [];

async function textsOf([, , load]: Language): Promise<ReadonlyMap<string, string>> {
  return new Map(Object.entries((await load()).default));
}

/** The text in the window's language, its `{name}` placeholders filled from the values. */
export function t(text: string, values?: Values): string {
  const found = texts.get(text) ?? text;
  return values ? filled(found, values) : found;
}

export function getLang(): string {
  return current[0];
}

export async function setLang(code: string): Promise<void> {
  const wanted = language(code);
  texts = await textsOf(wanted);
  current = wanted;
  writeStored(LANG_KEY, getLang());
  for (const listener of listeners) listener();
}

/** Called after each change of language, for as long as the window lives. */
export function onLangChange(listener: () => void): void {
  listeners.push(listener);
}
