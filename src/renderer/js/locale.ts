/**
 * Numbers and dates the way the system's regional settings write them, whatever language the
 * window speaks. The first module the window loads: from here on every `toLocaleString` without
 * a locale of its own follows the system.
 */

import { readStored } from "./storage.ts";

function systemLocale(): string | undefined {
  const tag = readStored("kv.osLocale") || globalThis.kelvane?.osLocale;
  if (!tag) return undefined;
  try {
    return Intl.getCanonicalLocales(tag)[0];
  } catch {
    return undefined; // not a language tag: the window's own default serves
  }
}

export const OS_LOCALE = systemLocale();

type Formatter = (this: unknown, locales?: Intl.LocalesArgument, options?: object) => string;

function followSystem(owner: object, method: string, locale: string): void {
  const format = Reflect.get(owner, method) as Formatter;
  const value: Formatter = function (locales, options) {
    return format.call(this, locales ?? locale, options);
  };
  Object.defineProperty(owner, method, { value, configurable: true, writable: true });
}

const formats = new Map<string, Intl.NumberFormat>();

/** As above, but a table writes hundreds of numbers at once, and making a format takes that long. */
function followWithNumbers(owner: object, locale: string): void {
  function value(
    this: number | bigint,
    locales: string = locale,
    options?: Intl.NumberFormatOptions,
  ): string {
    const kind = JSON.stringify([locales, options]);
    const format = formats.get(kind) ?? new Intl.NumberFormat(locales, options);
    formats.set(kind, format);
    return format.format(this);
  }
  Object.defineProperty(owner, "toLocaleString", { value, configurable: true, writable: true });
}

if (OS_LOCALE) {
  followWithNumbers(Number.prototype, OS_LOCALE);
  followWithNumbers(BigInt.prototype, OS_LOCALE);
  followSystem(Date.prototype, "toLocaleString", OS_LOCALE);
  followSystem(Date.prototype, "toLocaleDateString", OS_LOCALE);
  followSystem(Date.prototype, "toLocaleTimeString", OS_LOCALE);
}

const SAMPLE = new Intl.NumberFormat(OS_LOCALE).formatToParts(12345.6);

export const DECIMAL = SAMPLE.find((part) => part.type === "decimal")?.value ?? ".";
const GROUP = SAMPLE.find((part) => part.type === "group")?.value ?? ",";

/** A figure that is written with a point, with the system's decimal mark. */
export const withDecimalMark = (figure: string): string => figure.replace(".", DECIMAL);

/**
 * `x` with exactly `d` decimals and no grouping, so that a moving figure keeps its width. A value
 * that rounds to nothing has no sign.
 */
export function fixed(x: number | string, d = 0): string {
  const value = Number(x);
  if (!Number.isFinite(value)) return String(value);
  const figure = value.toFixed(d);
  return withDecimalMark(Number(figure) === 0 ? figure.replace("-", "") : figure);
}

const PLAIN_DECIMAL = /^-?\d*\.\d+$/;
const GROUPED_THOUSANDS = /^-?\d{1,3}\.\d{3}$/;

/** A number typed the system's way or the plain way; NaN when it is neither. */
export function parseNum(text: string): number {
  const typed = text.replace(/\s/g, "");
  if (typed === "") return Number.NaN;
  const plain =
    GROUP === "." &&
    !typed.includes(DECIMAL) &&
    PLAIN_DECIMAL.test(typed) &&
    !GROUPED_THOUSANDS.test(typed);
  if (plain) return Number(typed);
  const ungrouped = GROUP.trim() !== "" && GROUP !== DECIMAL ? typed.replaceAll(GROUP, "") : typed;
  return ungrouped === "" ? Number.NaN : Number(ungrouped.replace(DECIMAL, "."));
}
