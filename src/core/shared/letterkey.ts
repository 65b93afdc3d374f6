/** A keyboard of another script types its own letter, and still means the Latin one in its place. */
export const letterOf = ({ key, code }: { readonly key: string; readonly code: string }): string =>
  (/^[a-z]$/i.test(key) ? key : code.replace("Key", "")).toLowerCase();
