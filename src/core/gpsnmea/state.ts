/** What one receiver has said so far, sentence by sentence. */

import type {
  GpsClock,
  GpsDilution,
  GpsFix,
  GpsPps,
  GpsReceiver,
  GpsSurvey,
} from "../shared/gps.ts";
import { amount, count, degrees, fieldsOf } from "./sentence.ts";
import { createSky } from "./sky.ts";

/** No sentence is nearly as long: what has no end by then is noise. */
const LONGEST_REST = 4096;

/**
 * Keeps the latest sentence of each kind: a new one replaces the whole value, while the satellites
 * gather in the sky. Text may be fed in pieces of any size, but in the order in which it was read.
 */
export class GpsState implements GpsReceiver {
  receiver: string | null = null;
  fix: GpsFix | null = null;
  dop: GpsDilution | null = null;
  time: GpsClock | null = null;
  pps: GpsPps | null = null;
  survey: GpsSurvey | null = null;
  lines = 0;
  bad = 0;

  /** A sentence that the next text goes on with. */
  private rest = "";
  /**
   * Comes before the two fields below, whose initial values are taken from it.
   */
  private readonly sky = createSky();
  readonly satellites = this.sky.satellites;
  readonly summary = this.sky.summary;

  /** Hands out every line before it judges it. */
  feed(text: string, onLine: (line: string) => void): void {
    // The last piece has no line break yet and waits for the next call. It is an empty string when
    // the text ended with one.
    const lines = (this.rest + text).split("\n");
    this.rest = (lines.pop() ?? "").slice(-LONGEST_REST);
    for (const each of lines) {
      const line = each.trim();
      if (line === "") continue;
      onLine(line);
      const fields = fieldsOf(line);
      if (fields) this.take(fields);
      else this.bad++;
    }
  }

  /**
   * Counts each undamaged sentence, also those that it has no use for. The first two letters of
   * the name are the talker, so GPGNS and GNGNS are read alike.
   */
  private take(fields: readonly string[]): void {
    this.lines++;
    const [name = "", tag] = fields;
    const talker = name.slice(0, 2);
    switch (name.slice(2)) {
      case "GSV":
        this.sky.list(talker, fields);
        break;
      case "GSA":
        this.sky.use(talker, fields);
        this.dop = dilution(fields);
        break;
      case "GNS":
        this.fix = fix(fields);
        break;
      case "ZDA": {
        const [, utc = "", day = "", month = "", year = ""] = fields;
        this.time = { utc, day, month, year };
        break;
      }
    }
    // the receiver's own
    if (name === "PERDCRX" && tag === "TPS2") this.pps = pps(fields);
    if (name === "PERDCRY" && tag === "TPS3") this.survey = survey(fields);
    if (name === "PERDSYS" && tag === "VERSION") this.receiver = fields.at(-1) ?? null;
  }
}

/**
 * Latitudes have two digits of whole degrees, longitudes three. An empty count of satellites
 * becomes 0, an empty altitude null, and a dilution of 0 null as well.
 */
function fix(fields: readonly string[]): GpsFix {
  const [, utc = "", lat, north, lon, east, mode = "", used, hdop, alt] = fields;
  return {
    utc,
    lat: degrees(lat, 2, north === "S"),
    lon: degrees(lon, 3, east === "W"),
    mode,
    used: count(used) ?? 0,
    hdop: amount(hdop) || null,
    alt: amount(alt),
  };
}

/**
 * Fields 3 to 14 hold the satellites, so the three dilutions begin at 15. Empty and 0 both become
 * null.
 */
function dilution(fields: readonly string[]): GpsDilution {
  const [pdop = null, hdop = null, vdop = null] = fields
    .slice(15, 18)
    .map((field) => amount(field) || null);
  return { pdop, hdop, vdop, fix: count(fields[2]) };
}

/**
 * Empty fields read as 0 here, missing ones as null.
 */
function pps(fields: readonly string[]): GpsPps {
  return {
    on: fields[2] === "1",
    mode: count(fields[3]),
    accuracyNs: count(fields[9]),
    sawtoothNs: count(fields[10]),
  };
}

/**
 * As with the pulse, a sentence that is cut short gives null for the fields at its end.
 */
function survey(fields: readonly string[]): GpsSurvey {
  return {
    posMode: count(fields[2]),
    sigmaM: count(fields[3]),
    sigmaThresholdM: count(fields[4]),
    seconds: count(fields[5]),
    thresholdSeconds: count(fields[6]),
    traim: count(fields[7]),
    traimStatus: count(fields[8]),
    removed: count(fields[9]),
  };
}
