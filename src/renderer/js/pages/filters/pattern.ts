/** Lets only the frames through that contain a run of bytes. */

import type { PatternFilterRecord } from "../../../../core/shared/unitrecords.ts";
import { NOT_HEX } from "../../dissect/bytes.ts";
import { t } from "../../i18n.ts";
import type { PageContext, PageSignal } from "../../types.ts";
import { el, subtitle } from "../../ui.ts";
import { createFilterCard } from "./card.ts";
import { dpiOf, normDpi, PATTERN_LENGTH, parsePattern, patternOf, patternText } from "./parse.ts";
import { filterCalls } from "./record.ts";

const ENCODER = new TextEncoder();

export function createPatternFilter(context: PageContext, signal: PageSignal) {
  const id = context.deviceId();
  const plain = { type: "text", spellcheck: "false", autocomplete: "off" };
  const text = el("input", {
    ...plain,
    class: "mono",
    placeholder: "*".repeat(PATTERN_LENGTH),
    maxlength: PATTERN_LENGTH,
    "aria-label": t("The pattern as text"),
    oninput() {
      // The text is encoded as UTF-8, so one character may fill several bytes: "é" shows as c3 a9.
      // Setting a value from code fires no input event, so the two fields do not set each other
      // off.
      hex.value = patternText(ENCODER.encode(text.value));
    },
  });
  const hex = el("input", {
    ...plain,
    class: "mono",
    placeholder: new Array(PATTERN_LENGTH).fill("**").join(" "),
    "aria-label": t("The pattern in hexadecimal"),
    oninput() {
      // Typed bytes need not be readable text, so the text field is emptied rather than left
      // showing another pattern.
      text.value = "";
    },
    /** Shows how it was read. */
    onchange() {
      // Runs when the entry is committed: "0 5056" becomes "00 50 56". What cannot be read stays
      // as typed, to be corrected.
      const bytes = parsePattern(hex.value);
      if (bytes) hex.value = patternText(bytes);
    },
  });

  const frame = createFilterCard(context.device(), signal, {
    title: "DEEP PACKET INSPECTION",
    body: [subtitle("Keep packets containing"), el("div", { class: "pattern" }, hex, text)],
    enable: {
      label: "Enable deep packet inspection",
      line: "Drop every packet that does not contain the byte pattern anywhere in the frame.",
    },
    misread() {
      // Null for unreadable digits and a length of zero for an empty field both count as misread,
      // but only while the filter is enabled.
      const found = frame.enabled.checked && !parsePattern(hex.value)?.length;
      return found ? [{ entry: hex, why: NOT_HEX.error }] : [];
    },
  });

  // Both reads are normalised, so leftover bytes outside the mask cannot make two equal patterns
  // look different.
  const normalised = (filter: PatternFilterRecord | null) => filter && normDpi(filter);
  const applied = frame.holds<PatternFilterRecord>({
    calls: filterCalls("dpi", {
      get: () => kelvane.dpiGet(id).then(normalised),
      getSaved: () => kelvane.dpiGetSaved(id).then(normalised),
      set: ({ data, mask, enabled }) => kelvane.dpiSet(id, data, mask, enabled),
      save: () => kelvane.dpiSave(id),
    }),
    show(told) {
      frame.enabled.checked = told.enabled;
      const bytes = patternText(patternOf(told));
      // When the unit tells the pattern already shown, the text field keeps what was typed.
      // Otherwise it would no longer match and is emptied.
      if (bytes === hex.value) return;
      hex.value = bytes;
      text.value = "";
    },
    // An empty or unreadable field gives no bytes, hence mask 0.
    read: () => dpiOf(parsePattern(hex.value) ?? new Uint8Array(), frame.enabled.checked),
  });
  // False as well while nothing is known of the unit's filter.
  return { ...frame, enabledThere: () => applied()?.enabled === true };
}
