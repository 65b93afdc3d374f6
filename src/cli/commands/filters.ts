import { TYPE_BITS } from "../../core/shared/filters.ts";
import { insist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { ALL_TYPES } from "../../main/device/filters.ts";
import { brief, failed, refuse, report } from "../answers.ts";
import { die, hexBytes, numberOf, onOff } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { stateWord } from "../featureblock.ts";
import { hex } from "../output.ts";
import { has, pick, type UnitDescription } from "../units.ts";

async function typefilter({ opts, words: [word = "show", value] }: Call): Promise<Answer> {
  const unit = await pick(opts);
  if (!has(unit, "packetTypeFilter")) return refuse(unit, "packet type filter");
  if (word === "save") {
    return capture.typeFilterSave(unit.handle)
      ? brief(unit, "packet type filter saved to the device", { saved: true })
      : failed(unit, "the device refused to save the packet type filter");
  }
  if (word === "set") {
    const mask = numberOf(value, true);
    if (mask === undefined || mask < 0n || mask > ALL_TYPES) {
      const example = "typefilter set 0xffffffffffffffff (a set bit lets that type through)";
      return die(`give the mask, e.g. ${example}`);
    }
    if (!capture.typeFilterSet(unit.handle, mask)) {
      return failed(unit, "the device refused the packet type filter");
    }
  } else if (word !== "show") {
    return die("typefilter: show, set <mask> or save");
  }
  return showTypes(unit);
}

function showTypes(unit: UnitDescription): Answer {
  const running = insist(() => capture.typeFilterGet(unit.handle));
  if (running === null) return failed(unit, "cannot read the packet type filter");
  const kept = insist(() => capture.savedTypeFilterGet(unit.handle));
  const mask = `0x${hex(running, 16)}`;
  const saved = kept === null ? null : `0x${hex(kept, 16)}`;
  const blocked = Object.entries(TYPE_BITS)
    .filter(([, bit]) => ((running >> BigInt(bit)) & 1n) === 0n)
    .map(([name]) => name);

  const lines = [
    `Packet type filter mask : ${mask}`,
    `\tblocked : ${blocked.join(" ") || "nothing"}`,
  ];
  if (saved !== null) {
    const same = saved === mask;
    const what = same ? "the same" : "differs: typefilter save keeps the running one";
    lines.push(`\tsaved : ${saved} (${what})`);
  }
  return report(unit, lines, { mask, blocked, saved });
}

const FILTER_USAGE =
  "filter: record show | record set <hex> [--enable on|off] " +
  "(the other filter commands are in kelvane-wren-cmd)";
const RECORD_BYTES = 64;
const RECORD_FIELDS =
  "(dstMAC 6, srcMAC 6, dstIP 16, srcIP 16, dstPort 2, srcPort 2, masks 6, mode 2, " +
  "VLAN 2, VLAN mask 2, flags 4)";

async function filter({ opts, words: [subject, word = "show", value] }: Call): Promise<Answer> {
  if (subject !== "record") return die(FILTER_USAGE);
  const unit = await pick(opts);
  if (!has(unit, "filter")) return refuse(unit, "packet filter");
  if (word === "set") {
    const bytes = hexBytes(value);
    if (!bytes || bytes.length > RECORD_BYTES) {
      return die("give the record in hex, up to 64 bytes (the rest is zero)");
    }
    const enabled = onOff(opts.get("enable")) !== 0;
    if (!capture.fieldFilterSet(unit.handle, bytes, enabled)) {
      return failed(unit, "the device refused the packet filter record");
    }
  } else if (word !== "show") {
    return die("filter record: show or set <hex>");
  }
  const now = insist(() => capture.fieldFilterGet(unit.handle));
  if (!now) return failed(unit, "cannot read the packet filter record");
  const lines = [
    `Packet filter : ${stateWord(now.enabled)}`,
    `\trecord : ${now.rec.toString("hex")}`,
    `\t${RECORD_FIELDS}`,
  ];
  return report(unit, lines, { enabled: now.enabled, record: now.rec });
}

export const commands: Commands = { typefilter, filter };

export const changes: Changes = [
  "typefilter save",
  "typefilter set <mask>",
  "filter record set <record>",
];
