/** The list as it leaves the unit: which frames, by which port, with how much idle behind them. */

import {
  MAX_SENT_RANDOM_GAP,
  ROUTE_PER_FRAME,
  routedPort,
} from "../../../../core/shared/generatorframe.ts";
import { wireLength } from "../../../../core/shared/pacing.ts";
import { BOTH, type PortIndex } from "../../../../core/shared/ports.ts";
import type { SentFrame } from "../../genplan/config.ts";
import { atPortSpeeds, type Pacing } from "./gaps.ts";
import type { GeneratorRow, PacketGenState } from "./records.ts";
import { portOf, sendable, sentGap } from "./timing.ts";

export const outPorts = ({ route }: Pick<PacketGenState, "route">): readonly PortIndex[] =>
  route === ROUTE_PER_FRAME ? BOTH : [firstPort({ route })];

export const firstPort = ({ route }: Pick<PacketGenState, "route">): PortIndex =>
  routedPort(route, 0);

/** Each second starts a run of its own. */
export const isOnSecond = ({ ppsShown, pps }: Pick<PacketGenState, "ppsShown" | "pps">): boolean =>
  ppsShown && pps !== "off";

/** The frames of the run that each second starts; null where the list goes on without an end. */
export const runLength = (now: PacketGenState): number | null =>
  isOnSecond(now) ? now.count || sendable(now.frames).length : null;

type Sent = Pacing & Pick<PacketGenState, "frames" | "gap">;

export const outgoing = (now: Sent): readonly SentFrame[] =>
  sendable(atPortSpeeds(now)).map((row) => {
    const port = portOf(now, row);
    return { wire: wireLength(row), oneGig: now.speedCur[port], port, gap: gapRange(now, row) };
  });

function gapRange(now: Sent, row: GeneratorRow): SentFrame["gap"] {
  const gap = sentGap(now, row, row.gapWords || now.gap);
  const end = Math.min(row.gapMaxWords, MAX_SENT_RANDOM_GAP);
  // the gap given at the start may lie on either side of the other end
  const follows = row.gapWords === 0 && !row.sfd;
  if (end === 0 || (end < gap && !follows)) return [gap, gap];
  return [Math.min(gap, end), Math.max(gap, end)];
}

/** The port that most frames leave by: its link is the one to plan. */
export function planPort(frames: readonly SentFrame[]): PortIndex {
  const toB = frames.filter(({ port }) => port === 1).length;
  return 2 * toB > frames.length ? 1 : 0;
}

/** The one length by which the unit turns shares of the link into gaps; 0 when nothing is sent. */
export const meanWire = (frames: readonly SentFrame[]): number =>
  frames.length > 0
    ? Math.round(frames.reduce((sum, { wire }) => sum + wire, 0) / frames.length)
    : 0;
