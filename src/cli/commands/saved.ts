import type { DeviceFeatures } from "../../core/shared/unitrecords.ts";
import * as capture from "../../main/capture.ts";
import { report, told, undone } from "../answers.ts";
import { die } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { type FeatureField, featuresOf, stateWord } from "../featureblock.ts";
import { hex } from "../output.ts";
import { pick, type UnitDescription } from "../units.ts";

const ROWS: readonly [label: string, field: FeatureField][] = [
  ["Transmit CRC errors", "TransmitCrcErrors"],
  ["Keep CRC32 field", "KeepCRC32Field"],
  ["Disable port A", "DisablePortA"],
  ["Disable port B", "DisablePortB"],
  ["Inline mode", "InlineMode"],
  ["Loopback", "Loopback"],
  ["Timestamps in packets", "EnableTimestamps"],
  ["Synchronized timestamps", "SyncTimestamps"],
  ["Port A autonegotiation", "Autoneg1GPortA"],
  ["Port B autonegotiation", "Autoneg1GPortB"],
  ["Wait for sync", "WaitForSync"],
  ["Force PPS generation", "ForcePPSGeneration"],
  ["PPS port output", "PPSOutput"],
];

/** Half of the pattern record; the hardware compares no more. */
const PATTERN_BYTES = 16;

const HEADING =
  "Saved configuration (applied at the next boot; [now ...] where the running one differs):";

async function saved({ opts, words }: Call): Promise<Answer> {
  const [word = "show"] = words;
  if (word !== "show") return die("saved: show");
  const unit = await pick(opts);
  const kept = capture.savedFeaturesGet(unit.handle);
  if (!kept) {
    return undone(unit, "saved configuration to read back (SW firmware 0.2.5.5 or later)");
  }
  const parts = [
    features(kept, featuresOf(unit)),
    typeFilter(unit),
    fieldFilter(unit),
    pattern(unit),
  ];
  return report(
    unit,
    [HEADING, ...parts.flatMap(({ lines }) => lines)],
    Object.assign({}, ...parts.map(({ facts }) => facts)),
  );
}

/** One part of the saved configuration. */
interface Part {
  facts: object;
  lines: string[];
}

const ask = <Filter>(unit: UnitDescription, read: (handle: number) => Filter | null) =>
  told(unit, "its filters", () => read(unit.handle));

const differs = (same: boolean) => (same ? "" : " [now differs]");

function features(kept: DeviceFeatures, now: DeviceFeatures): Part {
  const same = (field: FeatureField) => kept[field] === now[field];
  const both = (field: FeatureField) => ({ saved: kept[field], now: now[field] });
  const slicing = {
    saved: kept.Slicing === 1,
    length: kept.SlicingLength,
    same: same("Slicing") && same("SlicingLength"),
  };
  const rows = ROWS.map(([label, field]) => {
    const running = same(field) ? "" : ` [now ${stateWord(now[field])}]`;
    return `\t${label} : ${stateWord(kept[field])}${running}`;
  });
  const slot = `HW firmware slot : ${kept.HWFirmwareId}`;
  return {
    facts: {
      features: ROWS.map(([label, field]) => ({
        label,
        field,
        saved: kept[field] === 1,
        now: now[field] === 1,
      })),
      slicing,
      ppsCompensation: both("PPSCompensation"),
      hwFirmwareSlot: both("HWFirmwareId"),
    },
    lines: [
      "Features :",
      ...rows,
      `\tPacket slicing : ${stateWord(slicing.saved)} ${slicing.length} bytes${differs(slicing.same)}`,
      `\tPPS compensation : ${kept.PPSCompensation} steps${differs(same("PPSCompensation"))}`,
      `\t${slot}${differs(same("HWFirmwareId"))}`,
    ],
  };
}

const maskText = (mask: bigint) => `0x${hex(mask, 16)}`;

function typeFilter(unit: UnitDescription): Part {
  const kept = ask(unit, capture.savedTypeFilterGet);
  const running = ask(unit, capture.typeFilterGet);
  if (kept === null) {
    return { facts: { typeFilter: null }, lines: ["Packet type filter : none saved"] };
  }
  const now = running === null ? null : maskText(running);
  const lines = [`Packet type filter : ${maskText(kept)}${differs(running === kept)}`];
  if (now !== null && running !== kept) lines.push(`\tnow ${now}`);
  return { facts: { typeFilter: { saved: maskText(kept), now } }, lines };
}

function fieldFilter(unit: UnitDescription): Part {
  const kept = ask(unit, capture.savedFieldFilterGet);
  const now = ask(unit, capture.fieldFilterGet);
  if (!kept) return { facts: { packetFilter: null }, lines: ["Packet filter : none saved"] };
  const { enabled, rec } = kept;
  const same = now !== null && now.enabled === enabled && now.rec.equals(rec);
  return {
    facts: { packetFilter: { enabled, record: rec, same } },
    lines: [
      `Packet filter : ${stateWord(enabled)}${differs(same)}`,
      `\trecord ${rec.toString("hex")}`,
    ],
  };
}

function pattern(unit: UnitDescription): Part {
  const kept = ask(unit, capture.savedDpiGet);
  const now = ask(unit, capture.dpiGet);
  if (!kept) return { facts: { dpi: null }, lines: ["DPI filter : none saved"] };
  const { enabled, mask } = kept;
  const data = kept.data.subarray(0, PATTERN_BYTES);
  const same =
    now !== null &&
    now.enabled === enabled &&
    now.mask === mask &&
    now.data.subarray(0, PATTERN_BYTES).equals(data);
  const line = `${stateWord(enabled)}, data ${data.toString("hex")}, mask 0x${hex(mask, 8)}`;
  return {
    facts: { dpi: { enabled, data, mask, same } },
    lines: [`DPI filter : ${line}${differs(same)}`],
  };
}

export const commands: Commands = { saved };

export const changes: Changes = [];
