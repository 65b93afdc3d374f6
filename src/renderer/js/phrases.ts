/** Texts that are put together of others, with the marks between them that the language has. */

import { t } from "./i18n.ts";

/** A name and what is said of it. */
export const named = (what: string, why: string): string => t("{what}: {why}", { what, why });

export const withAside = (text: string, aside: string): string =>
  t("{text} ({aside})", { text, aside });

type Part = string | false | null | undefined;

/** What is missing is left out. */
const joined = (template: string, parts: readonly Part[]): string =>
  parts
    .filter((part): part is string => !!part)
    .reduce((text, next) => (text ? t(template, { text, next }) : next), "");

export const listed = (...parts: readonly Part[]): string => joined("{text}, {next}", parts);

export const sentences = (...parts: readonly Part[]): string => joined("{text} {next}", parts);
