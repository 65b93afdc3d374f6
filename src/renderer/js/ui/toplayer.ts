/** A modal dialog covers all that stands beside it, so what floats above it stands in it. */

export const topDialog = (): HTMLDialogElement | undefined =>
  [...document.querySelectorAll<HTMLDialogElement>("dialog.dialog-backdrop")].at(-1);

/** Whether a dialog or a menu stands over the pages: keys and copies are not theirs then. */
export const pagesCovered = (): boolean => !!document.querySelector("dialog[open], .ctxmenu");

export const floatOver = (element: HTMLElement): void =>
  (topDialog() ?? document.body).append(element);
