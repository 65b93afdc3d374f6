/** The way that eyes take from the unit to the window. It depends on the bitstream. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import { ENABLES, SILENCED } from "../../../../core/shared/scanregisters.ts";
import { pause } from "../../pause.ts";
import { NEEDS_DRIVER } from "../../requires.ts";
import { EyeReader } from "./eyeframe.ts";
import type { EyeFrame } from "./records.ts";
import { FPGA, fpgaOf, type Scope } from "./state.ts";
import { eyeLog } from "./trace.ts";
import { regardless, UNANSWERED, type UnitCalls } from "./unitcalls.ts";

const DRAIN_READS = 20;
const CAPTURE_REFUSED = "memory capture refused (a disk capture running?)";
export const NO_EYE = "the device sent no eye - try again, and check the link";

/** What the unit got for a scan is taken back in the opposite order. */
export type Restore = () => Promise<unknown>;

export interface EyeStream {
  readonly reader: EyeReader;
  open(): Promise<void>;
  /** Gives the reader what has come. Answers how many bytes that were; null when nobody answered. */
  read(): Promise<number | null>;
  /** Once a link has dropped, no frame comes before the unit's capture ring was emptied. */
  realign(): Promise<void>;
}

export function createStream(
  scope: Scope,
  calls: UnitCalls,
  restores: Restore[],
  onFrame: (frame: EyeFrame, port: PortIndex) => void,
): EyeStream {
  const reader = new EyeReader(scope.unit()?.portMap ?? [0, 1], onFrame);
  const sections = fpgaOf(scope) >= FPGA.SECTIONS;

  async function take(): Promise<{ data: Uint8Array; gap: boolean } | null> {
    if (sections) return calls.readSections();
    const data = await calls.readCapture();
    return data && { data, gap: false };
  }

  /** Throws away what waits from before. */
  async function drain(): Promise<void> {
    for (let reads = 0; reads < DRAIN_READS; reads++) {
      const taken = await take();
      if (!taken && sections) {
        await calls.setBits(ENABLES, 0, 0, "mask peek"); // a unit that answers this is there
        throw new Error(NEEDS_DRIVER);
      }
      if (!taken?.data.length) break;
    }
    reader.empty();
  }

  async function startCapture(): Promise<void> {
    if ((await calls.startCapture()) === true) return;
    await regardless(calls.stopCapture());
    await pause(300);
    const armed = await calls.startCapture();
    if (armed !== true) throw new Error(armed === null ? UNANSWERED : CAPTURE_REFUSED);
  }

  const unsilence = () => calls.setBits(ENABLES, SILENCED, 0, "mask restore");

  return {
    reader,

    /**
     * Before the sections, eyes come among captured frames, and only while the capture is silenced.
     * It has to be the scan's own by then: anybody else's would lose frames. Its start also writes
     * the enables anew.
     */
    async open() {
      if (sections) {
        await drain();
        eyeLog("sections", { fpga: fpgaOf(scope) });
        return;
      }
      let silenced = false;
      restores.push(async () => {
        await regardless(calls.stopCapture());
        if (silenced) await unsilence().catch(unsilence);
      });
      await startCapture();
      silenced = true;
      const before = await calls.setBits(ENABLES, SILENCED, SILENCED, "mask set");
      await drain();
      eyeLog("mask", { before });
    },

    async read() {
      const taken = await take();
      if (!taken) return null;
      if (taken.gap) reader.empty();
      reader.add(taken.data);
      return taken.data.length;
    },

    async realign() {
      if (!(await calls.alignRing()).emptied) return;
      await pause(300);
      await drain();
    },
  };
}
