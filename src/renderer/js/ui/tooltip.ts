/**
 * The window's one tooltip. It takes the place of the platform's own for every `title`, and tells
 * the whole of a text that an ellipsis cuts.
 */

import { floatOver } from "./toplayer.ts";

const DELAY = 350;
const MARGIN = 8;

let tooltip: HTMLElement | null = null;
let anchor: Element | null = null;
let pending = 0;

export function hideTooltip(): void {
  clearTimeout(pending);
  tooltip?.remove();
  tooltip = null;
  anchor = null;
}

/** In words that are ready to be shown. */
export function showTooltip(over: Element, text: string): void {
  hideTooltip();
  if (text === "") return;
  anchor = over;
  tooltip = document.createElement("div");
  tooltip.className = "tooltip";
  tooltip.setAttribute("role", "tooltip");
  tooltip.textContent = text;
  floatOver(tooltip);

  const box = over.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height } = tooltip;
  const centred = Math.max(MARGIN, box.left + box.width / 2 - width / 2);
  const below = box.bottom + MARGIN;
  const fits = below + height <= innerHeight;
  tooltip.style.left = `${Math.min(centred, innerWidth - width - MARGIN)}px`;
  tooltip.style.top = `${fits ? below : Math.max(MARGIN, box.top - MARGIN - height)}px`;
}

/** Gives an element another tooltip, or none, in words that are ready to be shown. */
export function setTip(element: HTMLElement, text: string): void {
  const told = element.getAttribute("title") ?? element.getAttribute("data-tip") ?? "";
  if (told === text) return;
  element.title = text;
  if (element.hasAttribute("data-tip")) takeTitle(element); // the pointer may rest on it
  if (element === anchor) showTooltip(element, text);
}

/** Moves a title out of the platform's reach; a screen reader still finds it. */
function takeTitle(element: Element): void {
  const title = element.getAttribute("title");
  if (title === null) return;
  const label = element.getAttribute("aria-label");
  const ownLabel = label !== null && label !== element.getAttribute("data-tip");
  element.removeAttribute("title");
  element.setAttribute("data-tip", title);
  const named = ownLabel || element.textContent?.trim();
  element.setAttribute(named ? "aria-description" : "aria-label", title);
}

/**
 * What an element tells: its title, or the whole of a text that it shows cut short. That one stands
 * above the title of the element around it, which it would hide.
 */
function tipOf(element: Element): string | null {
  takeTitle(element);
  const told = element.getAttribute("data-tip");
  if (told !== null || element instanceof HTMLSelectElement) return told;
  const cut =
    element.scrollWidth > element.clientWidth &&
    getComputedStyle(element).textOverflow === "ellipsis";
  if (!cut) return null;
  const around = nearest(element.parentElement);
  return [element.textContent, around && tipOf(around)].filter(Boolean).join("\n");
}

/** The nearest element that tells something, from the one under the pointer outward. */
function nearest(from: EventTarget | null): Element | null {
  let element = from instanceof Element ? from : null;
  while (element && tipOf(element) === null) element = element.parentElement;
  return element;
}

document.addEventListener("mouseover", (event) => {
  if (anchor && !anchor.isConnected) hideTooltip(); // its element left without a mouse-out
  const over = nearest(event.target);
  if (!over || over === anchor) return;
  clearTimeout(pending);
  pending = window.setTimeout(() => {
    const text = over.isConnected ? tipOf(over) : null;
    if (text !== null) showTooltip(over, text);
  }, DELAY);
});

document.addEventListener("mouseout", (event) => {
  const left = nearest(event.target);
  if (left && !(event.relatedTarget instanceof Node && left.contains(event.relatedTarget))) {
    hideTooltip();
  }
});

// on the window, ahead of the rules that may stop a press
addEventListener("pointerdown", hideTooltip, true);
addEventListener("scroll", hideTooltip, true);
