/** How long the start takes, when the application was asked to tell. */

const startedAt = Number(new URLSearchParams(location.search).get("timing")) || 0;

const marked = new Set<string>();
/** Told after the first picture: with the first line of a page, the browser reads its code once more. */
let held: string[] | null = [];

/** Writes a milestone once, with what it found out. The application copies it into its log. */
export function mark(milestone: string, detail: () => string = () => ""): void {
  if (startedAt === 0 || marked.has(milestone)) return;
  marked.add(milestone);
  const since = String(Date.now() - startedAt).padStart(5);
  const line = `[t+${since} ms] window: ${milestone}${detail()}`;
  if (held) held.push(line);
  else console.warn(line);
}

export function tellMarks(): void {
  for (const line of held ?? []) console.warn(line);
  held = null;
}
