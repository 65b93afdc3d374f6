import { t } from "../i18n.ts";
import { el } from "./element.ts";

/**
 * How much of a hundred is done: whoever made it sets its `value`. The classes `ok` and `bad`
 * colour it, and its style's `--slide` is the time that it takes to get to a new value.
 */
export const progressBar = (label: string): HTMLProgressElement =>
  el("progress", { max: 100, value: 0, "aria-label": t(label) });
