/**
 * The window's texts in the chosen language. English is written in the code and is the key of
 * every dictionary, so a text without an entry simply shows in English.
 */

import { filled, type Values } from "../../core/shared/placeholders.ts";
import { readStored, writeStored } from "./storage.ts";

type Dictionary = Readonly<Record<string, string>>;

/** In the order of the language list. A table joins when it is complete, and has to stay so. */
export const LANGS = [
  ["en", "English"],
  ["de", "Deutsch"],
  ["es", "Español"],
  ["fr", "Français"],
  ["zh", "简体中文"],
] as const;

const LANG_KEY = "kv.lang";

/** A stored language may have left the list. */
const offered = (code: string | null): string => LANGS.find(([each]) => each === code)?.[0] ?? "en";

let current = offered(readStored(LANG_KEY));
let texts = textsOf(current);
const listeners: (() => void)[] = [];

/**
 * Only the table that is spoken is read, and the code waits for it: the window's first picture is in
 * its language, and nothing that the application tells comes too early.
 */
function textsOf(code: string): ReadonlyMap<string, string> {
  if (code === "en") return new Map();
  const request = new XMLHttpRequest();
  request.open("GET", `js/i18n/${code}.json`, false);
  request.send();
  return new Map(Object.entries(JSON.parse(request.responseText) as Dictionary));
}

/** The text in the window's language, its `{name}` placeholders filled from the values. */
export function t(text: string, values?: Values): string {
  const found = texts.get(text) ?? text;
  return values ? filled(found, values) : found;
}

export function getLang(): string {
  return current;
}

export function setLang(code: string): void {
  current = offered(code);
  texts = textsOf(current);
  writeStored(LANG_KEY, current);
  for (const listener of listeners) listener();
}

/** Called after each change of language, for as long as the window lives. */
export function onLangChange(listener: () => void): void {
  listeners.push(listener);
}
