/** How the write of a unit's firmware stands, in the device library's words. */
export interface UpdateProgress {
  /** The library's code: it still writes, is done with 0, or why it failed. */
  ret: number;
  /** Percent. */
  progress: number;
}

export const STILL_WRITING = -13;
