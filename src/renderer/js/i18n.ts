/**
 * The window's texts in the chosen language. English is written in the code and is the key of
 * every dictionary, so a text without an entry simply shows in English.
 */

import { filled, type Values } from "../../core/shared/filled.ts";
import de from "./i18n/de.json" with { type: "json" };
import es from "./i18n/es.json" with { type: "json" };
import fr from "./i18n/fr.json" with { type: "json" };
import zh from "./i18n/zh.json" with { type: "json" };
import { readStored, writeStored } from "./storage.ts";

type Dictionary = Readonly<Record<string, string>>;

type Language = readonly [code: string, label: string, texts: Dictionary];

const ENGLISH: Language = ["en", "English", {}];

/** In the order of the language list. A table joins when it is complete, and has to stay so. */
const LANGUAGES: readonly Language[] = [
  ENGLISH,
  ["de", "Deutsch", de],
  ["es", "Español", es],
  ["fr", "Français", fr],
  ["zh", "简体中文", zh],
];

export const LANGS = LANGUAGES.map(([code, label]) => [code, label] as const);

const LANG_KEY = "kv.lang";

const language = (code: string | null): Language =>
  LANGUAGES.find((entry) => entry[0] === code) ?? ENGLISH;

let current = language(readStored(LANG_KEY));
let texts = new Map(Object.entries(current[2]));
const listeners: (() => void)[] = [];

/** The text in the window's language, its `{name}` placeholders filled from the values. */
export function t(text: string, values?: Values): string {
  const found = texts.get(text) ?? text;
  return values ? filled(found, values) : found;
}

export function getLang(): string {
  return current[0];
}

export function setLang(code: string): void {
  current = language(code);
  texts = new Map(Object.entries(current[2]));
  writeStored(LANG_KEY, getLang());
  for (const listener of listeners) listener();
}

/** Called after each change of language, for as long as the window lives. */
export function onLangChange(listener: () => void): void {
  listeners.push(listener);
}
