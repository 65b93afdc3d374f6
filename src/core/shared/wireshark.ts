/** What the window hears about Wireshark and the maker's pieces for it. */

export type WiresharkPiece = "extcap" | "plugin" | "dll" | "profile";

export interface PieceStatus {
  state: "current" | "package" | "old" | "absent" | "missing" | "nowireshark";
}

export interface WiresharkStatus extends Record<WiresharkPiece, PieceStatus> {
  /** The executable found. */
  wireshark: string | null;
  branch: string | null;
  /** The branches for which a timestamp plugin is carried. */
  branches: string[];
  useProfile: boolean;
}

export interface PiecesChange {
  ok: boolean;
  done: string[];
  failed: string[];
  status: WiresharkStatus;
}

/** A capture file with the seconds since the epoch that it covers. */
export interface CaptureFile {
  file: string;
  from: number;
  to: number;
}

/** The capture files of a folder that hold a span of seconds, opened with a display filter. */
export interface EventSpan {
  dir: string;
  pattern: string;
  lo: number;
  hi: number;
  filter: string;
}
