/** Time-sensitive networking: priorities, redundancy, clocks and preempted frames. */

import { crc32 } from "../../../core/shared/frame/crc32.ts";
import { type Bytes, cat, hex, le32, u16 } from "../bytes.ts";
import { eth, pad60 } from "../layers.ts";
import { MAC, NOW } from "../plan.ts";
import { ptpHdr, ptpStamp, TWO_STEP } from "../ptp.ts";
import { fcsOf, PRE7, rawFrame, type Template, type TemplateFrame } from "../template.ts";
import { discarded } from "./plain.ts";

const VLAN = 10;

/** A stream's frame of that length, or of the shortest a tagged one can have. */
const tsnUdp = (length: number, pcp: number): Buffer =>
  cat(
    eth(MAC.server, MAC.client, 0x0800, [{ vid: VLAN, pcp }]),
    discarded(49152 + pcp, Math.max(18, length - 46)),
  );

const PTP_TIMESCALE = 0x0008;
const EVERY_125_MS = 0xfd;

function gptp(
  messageType: number,
  length: number,
  control: number,
  logInterval: number,
  flags: number,
  body: Bytes,
): Buffer {
  const header = ptpHdr(messageType, length, control, logInterval, flags);
  header.writeUInt8(messageType | 0x10, 0);
  return pad60(cat(eth(MAC.lldp, MAC.client, 0x88f7), header, body));
}

/** The Follow_Up information of 802.1AS: a master whose rate and phase have never changed. */
const FOLLOW_TLV = cat(hex("0003 001C 0080C2 000001"), Buffer.alloc(22));

/** The delimiters of a preemptable frame's start and of what continues it, and its counts. */
const SMD_S = hex("E6 4C 7F B3");
const SMD_C = hex("61 52 9E 2A");
const FRAG_N = SMD_S;

/** The checksum of all that a frame's fragments held so far, which tells that there is more. */
const mcrc = (frame: Buffer, end: number): number => crc32(frame, 0, end) ^ 0xffff;

/** A preemptable frame interrupted at these places. */
function fragments(frame: Buffer, cuts: readonly number[], code: number): TemplateFrame[] {
  const ends = [...cuts, frame.length];
  return ends.map((end, i) => {
    const start =
      i === 0
        ? cat(PRE7, SMD_S.subarray(code, code + 1))
        : cat(PRE7.subarray(1), [SMD_C[code] ?? 0, FRAG_N[(i - 1) % 4] ?? 0]);
    const sum = end === frame.length ? fcsOf(frame) : mcrc(frame, end);
    return { data: cat(start, frame.subarray(ends[i - 1] ?? 0, end), le32(sum)), preamble: 8 };
  });
}

/** A short frame that only asks whether the far end can take interrupted ones, or answers so. */
function verification(delimiter: number): TemplateFrame {
  const zeros = Buffer.alloc(60);
  return rawFrame(zeros, { delimiter, fcs: mcrc(zeros, zeros.length) });
}

const PRECISE_TIME = ptpStamp(NOW, 123456789);
const NO_TIME = ptpStamp(0, 0);

const tsn = (id: string, name: string, build: Template["build"]): Template => ({
  id,
  name,
  group: "TSN",
  build,
});

export const TSN: readonly Template[] = [
  tsn("tsn-pcp7", "Priority-tagged stream, PCP 7 (802.1Q)", () => tsnUdp(128, 7)),
  tsn("tsn-pcp-all", "Eight frames, PCP 0 to 7 (802.1Q)", () =>
    Array.from({ length: 8 }, (_, pcp) => ({ data: tsnUdp(128, pcp), preamble: 0 })),
  ),
  tsn("tsn-rtag", "Redundancy tag R-TAG, sequence 1 (802.1CB)", () => {
    const tag = cat(u16(0), u16(1), u16(0x0800));
    return pad60(cat(eth(MAC.server, MAC.client, 0xf1c1), tag, discarded(49152, 18)));
  }),
  tsn("gptp-sync", "gPTP Sync (802.1AS)", () =>
    gptp(0x00, 44, 0, EVERY_125_MS, TWO_STEP | PTP_TIMESCALE, NO_TIME),
  ),
  tsn("gptp-follow", "gPTP Follow_Up (802.1AS)", () =>
    gptp(0x08, 76, 2, EVERY_125_MS, PTP_TIMESCALE, cat(PRECISE_TIME, FOLLOW_TLV)),
  ),
  tsn("gptp-pdelay", "gPTP Pdelay_Req (802.1AS)", () =>
    gptp(0x02, 54, 5, 0, PTP_TIMESCALE, cat(NO_TIME, Buffer.alloc(10))),
  ),
  tsn("mp-express", "Express frame, SMD-E (802.3br, raw)", () => [rawFrame(tsnUdp(128, 7))]),
  tsn("mp-preemptable", "Preemptable frame, whole, SMD-S0 (802.3br, raw)", () => [
    rawFrame(tsnUdp(300, 0), { delimiter: SMD_S[0] }),
  ]),
  tsn("mp-frag2", "Preempted frame in 2 fragments (802.3br, raw)", () =>
    fragments(tsnUdp(300, 0), [120], 1),
  ),
  tsn("mp-frag3", "Preempted frame in 3 fragments (802.3br, raw)", () =>
    fragments(tsnUdp(400, 0), [128, 256], 2),
  ),
  tsn("mp-verify", "Verify mPacket, SMD-V (802.3br, raw)", () => [verification(0x07)]),
  tsn("mp-respond", "Respond mPacket, SMD-R (802.3br, raw)", () => [verification(0x19)]),
];
