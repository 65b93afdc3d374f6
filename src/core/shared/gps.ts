/** What a unit's GNSS receiver tells of itself, as the device host answers it. */

export interface GpsFix {
  /** As the receiver sent it: hhmmss.ss. */
  utc: string;
  /** Degrees, south and west negative. */
  lat: number | null;
  lon: number | null;
  /** A letter for each satellite system. */
  mode: string;
  /** Satellites the fix uses. */
  used: number;
  hdop: number | null;
  /** m */
  alt: number | null;
}

/** How much the satellites' places blur the fix: in space, on the map and in height. */
export interface GpsDilution {
  pdop: number | null;
  hdop: number | null;
  vdop: number | null;
  /** 1 none, 2 2D, 3 3D. */
  fix: number | null;
}

/** The fields as the receiver sent them. */
export interface GpsClock {
  /** hhmmss.ss */
  utc: string;
  day: string;
  month: string;
  year: string;
}

export interface GpsPps {
  on: boolean;
  /** When there is a pulse: 0 never, 1 always, 2 with a fix, 3 and 4 while it is good enough. */
  mode: number | null;
  /** The receiver's own estimate; 9999 and more mean that it has none. */
  accuracyNs: number | null;
  sawtoothNs: number | null;
}

/** The receiver's place, and the integrity monitor (TRAIM) that watches its time. */
export interface GpsSurvey {
  /** 0 navigation, 1 self survey, 2 continuous survey, 3 position hold. */
  posMode: number | null;
  sigmaM: number | null;
  sigmaThresholdM: number | null;
  /** The survey's time so far, and how long it takes. */
  seconds: number | null;
  thresholdSeconds: number | null;
  /** 0 OK, 1 alarm, 2 unknown. */
  traim: number | null;
  traimStatus: number | null;
  /** Satellites that TRAIM left out. */
  removed: number | null;
}

export interface GpsSatellite {
  system: string;
  prn: number;
  /** Degrees. */
  elev: number | null;
  az: number | null;
  inView: boolean;
  /** dB-Hz */
  snr: number | null;
  /** Whether the fix uses it. */
  used: boolean;
}

/** The satellites in view of one system. */
export interface GpsSystem {
  inView: number;
  /** Those with a signal. */
  tracked: number;
  used: number;
  meanSnr: number | null;
}

/** Each part is null until the receiver has told it. */
export interface GpsReceiver {
  /** Its version. */
  receiver: string | null;
  fix: GpsFix | null;
  dop: GpsDilution | null;
  time: GpsClock | null;
  pps: GpsPps | null;
  survey: GpsSurvey | null;
  /** Sentences taken, and lines refused as damaged. */
  lines: number;
  bad: number;
}

export interface GpsView extends GpsReceiver {
  supported: true;
  satellites: GpsSatellite[];
  /** By the system's name. */
  summary: Record<string, GpsSystem>;
  /** The latest lines, oldest first, damaged ones among them. */
  raw: string[];
}

export type GpsDetail = { supported: false } | GpsView;
