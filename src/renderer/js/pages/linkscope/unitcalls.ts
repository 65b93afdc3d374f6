/** The calls on the unit that a scan makes. None may hold it up for good, so each has its time. */

import type { Done } from "../../../../core/shared/bridge.ts";
import type { PortIndex } from "../../../../core/shared/ports.ts";
import type { EyeScanSettings } from "../../../../core/shared/unitrecords.ts";

const ANSWER_MS = 5000;
const SHORT_MS = 3000;
const CHANGE_MS = 6000;
/** A speed that the unit does not take back at once is tried again. */
const DROP_MS = 20_000;

/** The device host is gone for a moment, or the unit for longer. */
export const UNANSWERED = "The device stopped answering. It restarts on its own - try again.";

async function within<Answer>(ms: number, label: string, call: Promise<Answer>): Promise<Answer> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${label} timed out`)), ms);
  });
  try {
    return await Promise.race([call, late]);
  } finally {
    clearTimeout(timer);
  }
}

function done<Answer>(answer: Done<Answer> | null): Answer {
  if (!answer) throw new Error(UNANSWERED);
  if (answer.error !== undefined) throw new Error(answer.error);
  return answer;
}

export function createUnitCalls(id: number) {
  async function peek(address: number, label: string): Promise<number> {
    const [byte] = (await within(SHORT_MS, label, kelvane.fpgaPeek(id, address, 1))) ?? [];
    if (byte === undefined) throw new Error(UNANSWERED);
    return byte;
  }

  return {
    /** Gives some bits of a register their value and leaves others' alone. Answers what it held. */
    async setBits(address: number, bits: number, value: number, label: string): Promise<number> {
      const before = await peek(address, label);
      const wanted = (before & ~bits) | (value & bits);
      if (wanted !== before) {
        await within(SHORT_MS, label, kelvane.fpgaPoke(id, address, [wanted]));
      }
      return before;
    },

    write: (address: number, value: number, label: string) =>
      within(SHORT_MS, label, kelvane.fpgaPoke(id, address, [value])),

    /** A word of a port's transceiver, read, or written when there is one to write. */
    async drp(port: PortIndex, address: number, word?: number): Promise<number> {
      const write = word !== undefined;
      const call = kelvane.drpAccess(id, port, address, write, word ?? 0);
      const answer = await within(ANSWER_MS, "DRP access", call);
      if (!answer) throw new Error("DRP bridge not answering");
      if (answer.timeout) throw new Error("DRP access timed out (mode switch in flight?)");
      return answer.data;
    },

    features: () => within(ANSWER_MS, "features", kelvane.featuresGet(id)),

    powerSampler: async (port: PortIndex) =>
      done(await within(DROP_MS, "speed change", kelvane.eyeScanPower(id, port))),

    alignRing: async () => done(await within(ANSWER_MS, "ring flush", kelvane.eyeScanAlign(id))),

    holdEqualisers: (on: boolean) =>
      within(CHANGE_MS, on ? "eq hold" : "eq release", kelvane.eyeScanHold(id, on)),

    startSweep: (request: EyeScanSettings) =>
      within(CHANGE_MS, "kick", kelvane.eyeScanStart(id, request)),

    abortSweep: () => within(ANSWER_MS, "abort", kelvane.eyeScanAbort(id)),

    heal: () => within(ANSWER_MS, "heal", kelvane.eyeScanHeal(id)),

    startCapture: () => within(ANSWER_MS, "memory capture start", kelvane.memCapStart(id)),

    stopCapture: () => within(ANSWER_MS, "memcap stop", kelvane.memCapStop(id)),

    readCapture: () => within(ANSWER_MS, "memory-capture read", kelvane.memCapRead(id)),

    async readSections() {
      const answer = await within(ANSWER_MS, "eye stream read", kelvane.eyeStreamRead(id));
      if (answer && "error" in answer) throw new Error(answer.error);
      return answer;
    },
  };
}

export type UnitCalls = ReturnType<typeof createUnitCalls>;

/** For what gives a unit back: the next step has to follow whatever becomes of this one. */
export async function regardless(step: Promise<unknown>): Promise<void> {
  await step.catch(() => {});
}
