/** What the traffic plan is drawn from. */
export interface TrafficPlanConfig {
  /** The shape's code, as the unit has it; 0 for flat and without a profile. */
  readonly shape: number;
  /** The bounds are rate indices, not gaps in words. */
  readonly rate: boolean;
  /** The busier bound first. */
  readonly lo: number;
  readonly hi: number;
  /** The one length on the wire by which a profile counts; 0 without frames. */
  readonly wireBytes: number;
  readonly stepSeconds: number;
  readonly lineRateBps: number;
  readonly jitterWords: number;
  /** How many frames in a row share one draw of the jitter. */
  readonly jitterRunLo: number;
  readonly jitterRunHi: number;
  /** Without a profile: the frames that are sent, in order. */
  readonly table: readonly PlannedFrame[] | null;
  readonly captureDeltas: boolean;
}

export interface PlannedFrame {
  readonly len: number;
  readonly gap: number;
  /** Above `gap`: the gap is drawn between the two. */
  readonly gapMax: number;
}
