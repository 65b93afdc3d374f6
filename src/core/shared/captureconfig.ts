/** Everything that a capture to disk is started with. */
export interface CaptureConfig {
  /** A ring: only the newest `filesNumber` files remain. */
  loop: boolean;
  /** Bytes after which a new file is opened; 0 for no limit. */
  fileSize: number;
  /** Seconds after which a new file is opened; 0 for no limit. */
  fileDuration: number;
  /** File borders fall on multiples of `fileDuration` from local midnight. */
  alignToClock: boolean;
  /** The ring's size, or without a ring the number of files after which the capture ends. */
  filesNumber: number;
  /** Memory between the unit and the disk, in bytes. */
  cacheBytes: number;
  /** Empty for the user's documents folder. */
  directory: string;
  pattern: string;
  /** File names carry the local time instead of UTC. */
  localTime: boolean;
  rawFrame: boolean;
  /** Only false turns the statistics blocks off. */
  stats?: boolean;
  /** Only true records the microburst detector. */
  microburst?: boolean;
}

export const DEFAULT_PATTERN = "capture_%N_%Y%M%D%H%m%s.pcapng";
