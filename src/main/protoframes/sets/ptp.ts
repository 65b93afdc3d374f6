import { wording } from "../../../core/shared/wording.ts";
import { type Bytes, cat, hex, u16 } from "../bytes.ts";
import { CLIENT, udpFrame } from "../hosts.ts";
import { IP, MAC, NOW } from "../plan.ts";
import { PTP_CLOCK, ptpHdr, ptpStamp, SYNC_TIME, TWO_STEP } from "../ptp.ts";
import { MS, type SetPlan, US } from "../set.ts";

const GROUP = { mac: MAC.ptp, ip: IP.ptpGroup };
/** The port of messages whose time of arrival counts, and that of all others. */
const EVENT = 319;
const GENERAL = 320;

const message = (port: number, header: Buffer, ...body: readonly Bytes[]): Buffer =>
  udpFrame(CLIENT, GROUP, port, port, cat(header, ...body), { ttl: 1, df: false });

const NO_TIME = ptpStamp(0, 0);

/** 37 leap seconds, priority 128, a free-running clock of unknown accuracy, priority 128. */
const GRANDMASTER = hex("0025 00 80 F8 FE FFFF 80");
/** No steps away, and led by an internal oscillator. */
const SOURCE = hex("0000 A0");

export const PTP: SetPlan = {
  id: "ptp",
  name: wording("PTP (IEEE 1588v2)"),
  why: wording(
    "Announce, Sync, Follow_Up, Delay_Req and Delay_Resp on their own multicast group and ports, two-step - a clock exchange for anything that has to recognise, filter or timestamp one",
  ),
  gaps: [100 * US, 60 * US, 300 * MS, 200 * US, 699 * MS],
  build: () => [
    message(GENERAL, ptpHdr(0x0b, 64, 5, 1, 0), NO_TIME, GRANDMASTER, PTP_CLOCK, SOURCE),
    message(EVENT, ptpHdr(0x00, 44, 0, 0, TWO_STEP), SYNC_TIME),
    message(GENERAL, ptpHdr(0x08, 44, 2, 0, 0), ptpStamp(NOW, 123456912)),
    message(EVENT, ptpHdr(0x01, 44, 1, 0x7f, 0), NO_TIME),
    message(GENERAL, ptpHdr(0x09, 54, 3, 0, 0), ptpStamp(NOW, 987654321), PTP_CLOCK, u16(1)),
  ],
};
