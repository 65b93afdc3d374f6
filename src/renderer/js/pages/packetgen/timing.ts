/**
 * What frames and gaps cost the engine, and how gaps are typed and shown. The engine counts in words
 * of 6.4 ns, its frame memory in words of eight bytes.
 */

import {
  MAX_GAP_WORDS,
  MAX_SENT_GAP,
  memoryBytes,
  routedPort,
} from "../../../../core/shared/generatorframe.ts";
import { idleBehind, WORD_NS, wireLength } from "../../../../core/shared/pacing.ts";
import type { PortIndex } from "../../../../core/shared/ports.ts";
import { OS_LOCALE, parseNum } from "../../locale.ts";
import type { GeneratorRow, PacketGenState } from "./records.ts";

/** Whole words, rounded; 0 for what is no duration. */
export const usToWords = (us: number): number =>
  us > 0 ? Math.round(Math.min((us * 1000) / WORD_NS, MAX_GAP_WORDS)) : 0;

const wordsToUs = (words: number): number => (words * WORD_NS) / 1000;

/** Made once: the frame table writes hundreds of gaps at a time. */
const GAP_FORMAT = new Intl.NumberFormat(OS_LOCALE, { maximumFractionDigits: 4 });

/** A gap as its boxes show it, in µs. */
export const fmtUs = (words: number): string => GAP_FORMAT.format(wordsToUs(words));

export const GAP_TIP = "In µs, or type a unit after the number: ns, µs, ms, s";

const GAP_UNITS: Readonly<Record<string, number>> = {
  ns: 0.001,
  us: 1,
  µs: 1, // the micro sign
  μs: 1, // the Greek letter
  ms: 1000,
  s: 1_000_000,
};

function readUs(text: string): number {
  const [, number = "", unit = "us"] = /^(.*?)\s*(ns|us|µs|μs|ms|s)?$/i.exec(text.trim()) ?? [];
  const us = parseNum(number) * (GAP_UNITS[unit.toLowerCase()] ?? 1);
  return us >= 0 && Number.isFinite(us) ? us : Number.NaN;
}

/** A typed duration in µs; 0 for what is none. */
export const parseUs = (text: string): number => readUs(text) || 0;

/** Whether a text can be meant for a gap; an empty one can. */
export const isGap = (text: string): boolean => text.trim() === "" || !Number.isNaN(readUs(text));

/** The rows that are sent. */
export const sendable = (frames: readonly GeneratorRow[]): readonly GeneratorRow[] =>
  frames.filter(({ enabled }) => enabled);

/** The frame memory that the rows take which are sent. */
export const frameBytes = (frames: readonly GeneratorRow[]): number =>
  memoryBytes(sendable(frames));

type Ports = Pick<PacketGenState, "route" | "speedCur">;

/** The port that a frame leaves by. */
export const portOf = ({ route }: Ports, { port }: Pick<GeneratorRow, "port">): PortIndex =>
  routedPort(route, port);

/** The idle that is left behind a frame until the next one starts so many words after it. */
export const idleAfter = (ports: Ports, frame: GeneratorRow, words: number): number =>
  idleBehind({ wire: wireLength(frame), oneGig: ports.speedCur[portOf(ports, frame)] }, words);

/** The idle that the unit sends for a typed gap, which may count from start to start. */
export const sentGap = (ports: Ports, frame: GeneratorRow, words: number): number =>
  frame.sfd ? idleAfter(ports, frame, words) : Math.min(words, MAX_SENT_GAP);
