/** The GPS receiver's own sentences. They are not read yet: every unit answers that it has none. */

export interface GpsFix {
  utc: string;
  lat: number | null;
  lon: number | null;
  mode: string;
  /** Satellites the fix uses. */
  used: number;
  hdop: number | null;
  alt: number | null;
}

/** The text queued in the unit since the last read, or null when the unit cannot give it. */
export function readRaw(_id: number, _flush: boolean): string | null {
  return null;
}

/** What one receiver has said so far. */
export class GpsState {
  receiver: string | null = null;
  fix: GpsFix | null = null;
  dop: object | undefined;
  time: object | null = null;
  pps: object | null = null;
  survey: object | null = null;
  lines = 0;
  bad = 0;

  feed(_text: string, _line: (line: string) => void): void {}

  satellites(): object[] {
    return [];
  }

  summary(): Record<string, object> {
    return {};
  }
}
