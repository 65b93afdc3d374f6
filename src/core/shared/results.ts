/** The result codes of the device library that the programs tell apart; 0 is a success. */
export const RESULT = {
  FAILED: -1,
  NOT_THERE: -3,
  NO_DEVICE: -4,
  UNSUPPORTED: -5,
  CANNOT_CREATE_FILE: -6,
  NOT_IMPLEMENTED: -11,
  NOT_READY: -12,
  /** A firmware update that still writes. */
  AGAIN: -13,
  CANNOT_OPEN_FILE: -14,
  INVALID_FIRMWARE: -15,
  NOT_STARTED: -16,
  NO_MEMORY: -17,
} as const;
