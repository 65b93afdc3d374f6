/**
 * The GNSS receiver's own account of the sky. The library only counts satellites; the receiver's
 * NMEA sentences, which the unit queues for whoever asks, tell of each.
 */

export { readRaw } from "./gpsnmea/queue.ts";
export { GpsState } from "./gpsnmea/state.ts";
