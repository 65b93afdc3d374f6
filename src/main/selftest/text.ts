/** Thousands with commas, whatever the system's own format: the window finds its texts by them. */
export const num = (value: number): string => value.toLocaleString("en-US");

/** Bytes in MB. */
export const mb = (bytes: number): string => (bytes / (1 << 20)).toFixed(1);
