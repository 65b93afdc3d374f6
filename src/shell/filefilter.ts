/** One choice of the files that a dialog shows. */
export interface FileFilter {
  readonly name: string;
  /** Without the dot; "*" is every file. */
  readonly extensions: readonly string[];
}
