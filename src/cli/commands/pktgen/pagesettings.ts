/** What the Manager's page keeps of a list beside its frames: the file's `manager` record. */

import type {
  GeneratorFrame,
  PageRecord,
  ToldPageRecord,
} from "../../../core/shared/generatorframe.ts";

export interface PageSettings {
  /** Places of the frames that stay behind. */
  readonly disabled: ReadonlySet<unknown>;
  /** Places of the frames whose gap counts from start delimiter to start delimiter. */
  readonly sfd: ReadonlySet<unknown>;
  readonly route: unknown;
  readonly isShaped: boolean;
  readonly isOnSecond: boolean;
}

const isOn = (word: unknown): boolean => (word ?? "off") !== "off";

export function pageSettings(told: ToldPageRecord): PageSettings {
  const { disabled, sfd, route, shaping, pps } = told;
  const placesOf = (value: unknown) => new Set<unknown>(Array.isArray(value) ? value : []);
  return {
    disabled: placesOf(disabled),
    sfd: placesOf(sfd),
    route,
    isShaped: isOn((shaping as PageRecord["shaping"] | null | undefined)?.mode),
    isOnSecond: isOn(pps),
  };
}

type Row = Pick<GeneratorFrame, "gapWords" | "sportMode" | "dportMode">;

/** What the list alone does not bring along: without it the traffic may be quite another. */
export function leftOutOf(page: PageSettings, rows: readonly Row[], gap: number): string[] {
  const followsGap = gap > 1 && rows.some(({ gapWords }) => gapWords === 0);
  const stepsPorts = rows.some(({ sportMode, dportMode }) => sportMode > 0 || dportMode > 0);
  return [
    ...(page.isShaped ? ["the traffic shaping ('pktgen profile set')"] : []),
    ...(page.isOnSecond ? ["the start on the PPS ('pktgen pps on')"] : []),
    ...(followsGap ? [`the list's own gap ('pktgen start --gap ${gap}')`] : []),
    ...(stepsPorts ? ["the ports that change from frame to frame"] : []),
  ];
}
