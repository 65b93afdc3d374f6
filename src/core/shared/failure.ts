/** What a failure says for itself. */
export const messageOf = (failure: unknown): string =>
  failure instanceof Error ? failure.message : String(failure);

/** The system's reason for a failed call on a file. Behind the comma stands what was called. */
export const fileReason = (failure: unknown): string => messageOf(failure).split(",")[0] ?? "";
