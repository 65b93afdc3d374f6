import { le16, type Names, named, nameOf } from "../bytes.ts";
import { data, type FrameNode, field } from "../nodes.ts";
import { readSpec, type SpecRow } from "./rows.ts";

// Mailboxes of EtherCAT slaves: IEC 61158, type 12. Least significant byte first.
//
//  Mailbox  length 2, behind the header | address 2 | priority 2 bits, channel 6 |
//           reserved 1 bit, counter 3, type 4 | …
//  CoE      service 4 bits, reserved 3, number 9 | …
//  SDO      command 1 | index 2 | subindex 1 | data 4

const HEADER = 6;
const COE = 3;
const COE_SIZE = 16;

const MBX_T: Names = new Map([
  [1, "AoE"],
  [2, "EoE"],
  [COE, "CoE"],
  [4, "FoE"],
  [5, "SoE"],
  [15, "VoE"],
]);

/** The services that have the rows of an SDO. */
const SERVICE = new Map([
  [2, "SDO Request"],
  [3, "SDO Response"],
]);

const typeText = (type: number) => named(MBX_T, type);
const serviceText = (service: number) => `${nameOf(SERVICE, service) ?? service} (${service})`;

const HEAD: readonly SpecRow[] = [
  ["len", "Length", 2, "le"],
  ["addr", "Address", 2, "lehex"],
  ["prio", "Priority / Channel", 1, "hex"],
  [
    "type",
    "Type / Counter",
    1,
    "hex",
    {
      bits: [
        ["cnt", "Counter", 4, 3],
        ["type", "Type", 0, 4, typeText],
      ],
    },
  ],
];

const COE_HEAD: readonly SpecRow[] = [
  [
    "coe",
    "CoE header (number, service)",
    2,
    "lehex",
    { bits: [["svc", "Service", 12, 4, serviceText]] },
  ],
];

const SDO: readonly SpecRow[] = [
  ["sdo", "SDO command", 1, "hex"],
  ["index", "Index", 2, "lehex"],
  ["subindex", "SubIndex", 1, "hex"],
  ["data", "Data", 4, "lehex"],
];

/** Adds the mailbox that a datagram's data [from, to) holds to the datagram. */
export function ecatMailbox(f: Uint8Array, parent: FrameNode, from: number, to: number): void {
  if (to - from < HEADER) {
    return;
  }
  const length = le16(f, from);
  const type = (f[from + 5] ?? 0) & 0x0f;
  const name = `Mailbox: ${nameOf(MBX_T, type) ?? type}`;
  const size = Math.min(HEADER + length, to - from);
  const made = field("mbx", name, `${length} bytes`, from, size);
  readSpec(f, made, from, to, HEAD);
  if (type === COE && to - from >= COE_SIZE) {
    const o = readSpec(f, made, from + HEADER, to, COE_HEAD);
    if (SERVICE.has(le16(f, from + HEADER) >> 12)) {
      readSpec(f, made, o, to, SDO);
    } else {
      made.children.push(data(f, o, from + size));
    }
  }
  parent.children.push(made);
}
