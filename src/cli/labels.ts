/** The device library's words for the fields of its records and for the values they hold. */

/** A value's word by its number; a number without one prints as it is. */
type Words = Readonly<Record<number, string>>;

export interface Vocabulary {
  /** Labels of fields whose name alone does not make one. */
  readonly labels?: Readonly<Record<string, string>>;
  /** Words of the fields that hold an enumeration. */
  readonly words?: Readonly<Record<string, Words>>;
  /** Fields whose numbers are no amounts. */
  readonly plain?: readonly string[];
  /** Words of all the other fields. */
  readonly otherWords?: Words;
}

const FLAG: Words = { 0: "No", 1: "Yes", 2: "Unknown" };
const STATE: Words = { [-1]: "DontCare", 0: "Disabled", 1: "Enabled" };

const RESULT: Words = {
  0: "Success",
  [-1]: "Failed",
  [-2]: "Exist",
  [-3]: "NotExist",
  [-4]: "NoDev",
  [-5]: "Unsupported",
  [-6]: "CannotCreateFile",
  [-7]: "CannotAllocateCache",
  [-8]: "CaptureNotReady",
  [-9]: "CacheTooSmall",
  [-10]: "TooSmall",
  [-11]: "NotImplemented",
  [-12]: "NotReady",
  [-13]: "Again",
  [-14]: "CannotOpenFile",
  [-15]: "InvalidFirmware",
  [-16]: "NotStarted",
  [-17]: "NoMem",
  [-18]: "BadPattern",
};

export const COPPER_PHY: Vocabulary = {
  labels: { MasterSlave: "Master/Slave resolution" },
  words: { MasterSlave: { 0: "Master", 1: "Slave", 2: "NA" }, IdleErrorCount: {} },
  otherWords: FLAG,
};

export const PORT_SPEED: Vocabulary = { otherWords: STATE };

export const TIMING: Vocabulary = {
  labels: {
    boardState: "Timing board state",
    fix: "GPS fix state",
    usedSats: "Number of used satellites",
    gpsSats: "Total GPS satellites in sight",
    gpsUsedSats: "GPS Used Sats",
    glonassSats: "GLONASS Sats",
    glonassUsedSats: "GLONASS Used Sats",
    gpsPps: "GPSPPS",
    externalPps: "External PPS",
    timeSource: "Time information source",
    gpsTime: "Current GPS Time",
  },
  plain: ["year"],
  words: {
    boardState: { 0: "Available", 1: "Absent", 2: "Locked" },
    fix: { 0: "NoFix", 1: "2DFix", 2: "3DFix" },
    gpsPps: FLAG,
    externalPps: FLAG,
    timestampSync: FLAG,
    timeSource: { 0: "System", 1: "RTC", 2: "GPS", 3: "None", 4: "Manual", 5: "SNTP" },
  },
};

export const DISK_CAPTURE: Vocabulary = {
  labels: {
    running: "Capture Is Running",
    highCache: "High Cache Usage",
    bytesWritten: "Total bytes written to disk",
    bytesDropped: "Total bytes dropped by software",
    error: "Last direct capture error",
    maxCache: "Maximum cache size in bytes",
    filesWritten: "Number of files fully written",
  },
  words: { error: RESULT },
};

export const SFP_CAGE: Vocabulary = {
  labels: { mode: "Inline or Span" },
  words: { mode: { 0: "Inline", 1: "Span" } },
};

export const CABLE_DIAGNOSTICS: Vocabulary = {
  labels: { ports: "Per-port diagnostics results" },
};

export function labelOf(vocabulary: Vocabulary, field: string): string {
  return vocabulary.labels?.[field] ?? humanise(field);
}

export function wordFor(vocabulary: Vocabulary, field: string, value: unknown): string | undefined {
  if (vocabulary.plain?.includes(field)) return String(value);
  const words = vocabulary.words?.[field] ?? vocabulary.otherWords;
  return typeof value === "number" ? words?.[value] : undefined;
}

/** Traffic modes by the library's number. */
export const TRAFFIC_MODES = ["capture", "analysis", "generator"];

/** What an SFP cage runs at. */
export function rateWord(oneGig: boolean): string {
  return oneGig ? "1 Gb/s" : "10 Gb/s";
}

/** Turns a field name into words: "vccintMin" into "Vccint Min". */
export function humanise(field: string): string {
  const words = field
    .replace(/^_+/, "")
    .replace(/_+/g, " ")
    .replace(/([a-z])(\d)/g, "$1 $2")
    .replace(/([a-z\d])([A-Z])/g, "$1 $2")
    .replace(/([A-Z]+)([A-Z][a-z])/g, "$1 $2")
    .trim();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
