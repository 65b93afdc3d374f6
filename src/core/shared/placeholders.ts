export type Values = Readonly<Record<string, unknown>>;

/** The text with its `{name}` placeholders filled; one that has no value stays as it is. */
export const filled = (text: string, values: Values): string =>
  text.replace(/\{([A-Za-z][A-Za-z0-9_]*)\}/g, (placeholder, name: string) =>
    Object.hasOwn(values, name) ? String(values[name]) : placeholder,
  );
