import * as capturelock from "../../core/capturelock.ts";
import { takeStream } from "../../core/memcapture.ts";
import { RESULT } from "../../core/shared/results.ts";
import { insist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { giveBackAside } from "../../main/selftest/leftaside.ts";
import { brief, failed, refuse, unanswered, undone } from "../answers.ts";
import { countOf } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { copyStream, outputOf } from "../streamcopy.ts";
import { pick, type UnitDescription } from "../units.ts";
import { countDropped } from "./mirror/dropped.ts";
import { recording } from "./mirror/recording.ts";

const DEFAULT_SECONDS = 5;

async function mirror({ opts, words: [word = "get"] }: Call): Promise<Answer> {
  const unit = await pick(opts);
  if (word === "stop") return stop(unit);
  const startsOnly = word === "start";
  const path = startsOnly ? "" : outputOf(opts, "<out.pcapng>");
  const seconds = countOf(opts, "seconds", DEFAULT_SECONDS);
  // The lock of a unit's stream goes by the unit's MAC.
  if (unit.mac === null) return unanswered(unit, " for its MAC");
  // The mirror and a memory capture are read in one place: two readers take each other's frames, and
  // one that is started anew cuts a frame in the other's file.
  const owner = takeStream(unit.mac);
  if (owner) return failed(unit, owner);
  try {
    await giveBackAside(unit);
    return startsOnly ? startOnly(unit) : await record(unit, path, seconds);
  } finally {
    capturelock.release(unit.mac);
  }
}

const NOUN = "mirror (driver 1.4.21 or later)";

function stop(unit: UnitDescription): Answer {
  if (capture.mirrorStop(unit.handle)) return brief(unit, "mirror stopped", { stopped: true });
  return capture.lastCode() === RESULT.NOT_STARTED
    ? brief(unit, "no mirror was running", { stopped: false })
    : undone(unit, NOUN);
}

/** Starts the mirror, or answers why not. */
function start(unit: UnitDescription): Answer | null {
  const begin = () => insist(() => capture.mirrorStart(unit.handle));
  let started = begin();
  // Under the lock, only a dead program's capture or an endpoint's watch can hold the stream.
  if (!started && capture.memStop(unit.handle)) started = begin();
  if (started === "unsupported") return refuse(unit, NOUN);
  return started ? null : failed(unit, "a memory capture holds the stream");
}

function startOnly(unit: UnitDescription): Answer {
  const next = "'mirror get --file <out.pcapng>' reads it, 'mirror stop' ends it";
  return start(unit) ?? brief(unit, `mirror started: ${next}`, { started: true });
}

async function record(unit: UnitDescription, path: string, seconds: number): Promise<Answer> {
  // The mirror is started before the file is opened, so that a refusal leaves an older file as it is.
  const refusal = start(unit);
  if (refusal) return refusal;
  const dropped = countDropped(unit.handle);
  try {
    const answer = await copyStream(unit, { path, seconds }, recording(unit, seconds));
    const lost = dropped();
    if (lost > 0) {
      console.error(`frames are missing in the file: ${lost} were dropped, the stream is too fast`);
    }
    return answer;
  } finally {
    capture.mirrorStop(unit.handle);
  }
}

export const commands: Commands = { mirror };

export const changes: Changes = ["mirror [start|stop|get]"];
