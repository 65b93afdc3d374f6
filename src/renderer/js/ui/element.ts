/** The one way elements are made: attributes, texts in the window's language, listeners. */

import { t } from "../i18n.ts";
import { keepInRange, wheelStep } from "./numberfields.ts";

type Plain = string | number | boolean | null | undefined;

type Listeners = {
  [Name in keyof HTMLElementEventMap as `on${Name}`]?: (event: HTMLElementEventMap[Name]) => void;
};

/**
 * `text`, `title` and `placeholder` are English and translated here, once; `html` is for drawings
 * and figures of our own, never for a text from outside. Null, false and absent ones are skipped.
 */
export interface Attributes extends Listeners {
  [name: string]: Plain | ((event: never) => void);
}

type Piece = Node | string | number | null | undefined | false;
export type Child = Piece | readonly Piece[];

export function el<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  attributes?: Attributes | null,
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const made = document.createElement(tag);
  if (made instanceof HTMLInputElement) {
    const type = attributes?.type;
    // before the page's own listeners, which then read a value inside the range
    if (type === "number") keepInRange(made);
    if (type === "number" || type === "text") wheelStep(made);
  }
  for (const [name, value] of Object.entries(attributes ?? {})) {
    if (value !== null && value !== undefined && value !== false) apply(made, name, value);
  }
  for (const child of children.flat()) {
    if (child === null || child === undefined || child === false) continue;
    made.append(child instanceof Node ? child : String(child));
  }
  return made;
}

function apply(
  made: HTMLElement,
  name: string,
  value: string | number | true | ((event: never) => void),
): void {
  if (typeof value === "function") {
    made.addEventListener(name.slice(2), value as EventListener);
    return;
  }
  switch (name) {
    case "class":
      made.className = String(value);
      break;
    case "text":
      made.textContent = t(String(value));
      break;
    case "html":
      made.innerHTML = String(value);
      break;
    case "title":
    case "placeholder":
      made.setAttribute(name, t(String(value)));
      break;
    default:
      made.setAttribute(name, value === true ? "" : String(value));
  }
}
