import { fixed } from "../locale.ts";

/** Frame counts look the same everywhere: in threes, whatever the system's way is. */
export const grouped = (count: number) => count.toLocaleString("fr-FR");

export function bytesText(bytes: number): string {
  if (bytes >= 2 ** 30) return `${fixed(bytes / 2 ** 30, 2)} GB`;
  if (bytes >= 2 ** 20) return `${fixed(bytes / 2 ** 20, 1)} MB`;
  if (bytes >= 2 ** 10) return `${fixed(bytes / 2 ** 10, 1)} kB`;
  return `${bytes} Bytes`;
}
