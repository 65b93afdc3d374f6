/** How versions are read and written, by all programs alike. */

/** The numbers of a dotted version; a piece that is none counts as 0. */
export const versionPieces = (text: string | null | undefined): number[] =>
  (text ?? "").split(".").map((piece) => Number.parseInt(piece, 10) || 0);

/** Compares as many pieces as `wanted` has; a piece that is missing or no number counts as 0. */
export function versionAtLeast(text: string | null, wanted: readonly number[]): boolean {
  const pieces = versionPieces(text);
  for (const [index, want] of wanted.entries()) {
    const have = pieces[index] ?? 0;
    if (have !== want) return have > want;
  }
  return true;
}

/** A bitstream's version. */
export const fpgaText = (fpga: number): string => String(fpga).padStart(4, "0");

/** The application's own: a last number of zero is not said. */
export const shownVersion = (version: string): string => version.replace(/^(\d+\.\d+)\.0$/, "$1");
