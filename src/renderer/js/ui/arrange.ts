/**
 * Brings a parent's children into this order. What stays is not touched: a click that began on it
 * still counts, and the focus and a selected text stay where they are.
 */
export function arrange(parent: Element, wanted: readonly Element[]): void {
  const staying = new Set(wanted);
  for (const child of [...parent.children]) if (!staying.has(child)) child.remove();
  const focused = document.activeElement;
  let next = parent.firstElementChild;
  for (const child of wanted) {
    if (child === next) next = next.nextElementSibling;
    else parent.insertBefore(child, next);
  }
  // what is taken out to be put elsewhere loses the focus
  const lost = focused !== document.activeElement && parent.contains(focused);
  if (lost && focused instanceof HTMLElement) focused.focus({ preventScroll: true });
}
