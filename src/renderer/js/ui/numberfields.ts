/**
 * What every number field of the window does by itself: it keeps a typed value in its range, and
 * a wheel notch over it moves the value.
 */

import { DECIMAL, parseNum } from "../locale.ts";

/** Attached before the page's own handlers, which then read a value inside the range. */
export function keepInRange(field: HTMLInputElement): void {
  field.addEventListener("change", () => {
    const value = Number.parseFloat(field.value);
    if (!Number.isFinite(value)) return;
    const kept = clamp(field, value);
    if (kept !== value) field.value = String(kept);
  });
}

/** The browser drops a comma, which makes 15 of 1,5. */
if (DECIMAL === ",") {
  addEventListener("beforeinput", (event) => {
    const { target, data } = event;
    if (!(target instanceof HTMLInputElement) || target.type !== "number") return;
    if (!data?.includes(",")) return;
    const plain = data === "," ? "." : String(parseNum(data));
    event.preventDefault();
    document.execCommand("insertText", false, plain); // can be undone, as what is typed
  });
}

/** Ctrl+Z is for the field that has the keyboard: the browser would go on to what others held. */
addEventListener("beforeinput", (event) => {
  const isHistory = event.inputType.startsWith("history");
  if (isHistory && event.target !== document.activeElement) event.preventDefault();
});

/** A focused field moves by a percent of its value, at least by its step. */
export function wheelStep(field: HTMLInputElement): void {
  field.addEventListener(
    "wheel",
    (event) => {
      if (document.activeElement !== field || !mayStep(field, event)) return;
      const mark = field.type === "text" ? DECIMAL : "."; // a number field's value is always plain
      const plain = field.value.trim().replace(mark, ".");
      if (!/^[+-]?(\d+\.?\d*|\.\d+)$/.test(plain)) return;
      event.preventDefault();
      const next = percentStep(field, plain, event.deltaY < 0 ? 1 : -1);
      if (next !== Number(plain)) commit(field, String(next).replace(".", mark));
    },
    { passive: false },
  );
}

/**
 * The window's rule for every other number and range field under the pointer: one step a notch.
 * Installed once, on the document, where the field's own rule had its turn before.
 */
export function installWheelRule(): void {
  document.addEventListener(
    "wheel",
    (event) => {
      const field = event.target;
      if (event.defaultPrevented || !(field instanceof HTMLInputElement)) return;
      if ((field.type !== "number" && field.type !== "range") || !mayStep(field, event)) return;
      event.preventDefault();
      const step = Number(field.step) || 1;
      const value = (Number(field.value) || 0) + (event.deltaY < 0 ? step : -step);
      const next = clamp(field, value);
      const decimals = decimalsOf(String(step));
      commit(field, String(decimals > 0 ? Number(next.toFixed(decimals)) : next));
    },
    { passive: false },
  );
}

function percentStep(field: HTMLInputElement, plain: string, direction: 1 | -1): number {
  const value = Number(plain);
  const step = Math.max((Math.abs(value) || 1) * 0.01, ownStep(field));
  const decimals = decimalsOf(plain);
  const moved = value + direction * step;
  const next =
    decimals === 0 && step >= 1
      ? Math.round(moved)
      : Number(moved.toFixed(Math.min(6, Math.max(decimals, 2))));
  return clamp(field, next);
}

function ownStep(field: HTMLInputElement): number {
  const none = 1e-9;
  const step = field.getAttribute("step");
  if (step === null) return field.type === "number" ? 1 : none;
  return Number(step) || none;
}

function decimalsOf(text: string): number {
  const point = text.indexOf(".");
  return point < 0 ? 0 : text.trimEnd().length - point - 1;
}

function clamp(field: HTMLInputElement, value: number): number {
  const declared = (text: string, none: number) => {
    const limit = Number.parseFloat(text);
    return Number.isNaN(limit) ? none : limit;
  };
  const low = declared(field.min, Number.NEGATIVE_INFINITY);
  return Math.min(Math.max(value, low), declared(field.max, Number.POSITIVE_INFINITY));
}

function commit(field: HTMLInputElement, text: string): void {
  field.value = text;
  field.dispatchEvent(new Event("input", { bubbles: true }));
  field.dispatchEvent(new Event("change", { bubbles: true }));
}

/** A scroll of the page stays one while it lasts, whatever fields pass under the pointer. */
let scrolledAt = Number.NEGATIVE_INFINITY;
const SCROLL_ENDS_AFTER = 300;

addEventListener(
  "wheel",
  (event) => {
    if (!event.defaultPrevented) scrolledAt = event.timeStamp; // no field took it
  },
  { passive: true },
);

function mayStep(field: HTMLInputElement, event: WheelEvent): boolean {
  const scrolling = event.timeStamp - scrolledAt < SCROLL_ENDS_AFTER;
  return !scrolling && event.deltaY !== 0 && !field.disabled && !field.readOnly;
}
