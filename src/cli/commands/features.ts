import * as benchlock from "../../core/benchlock.ts";
import { hasGenerator, runsGenerator } from "../../core/describe.ts";
import { saveFeatures, writeFeatures } from "../../core/featurewrite.ts";
import { BOTH } from "../../core/shared/ports.ts";
import { appliedSteps } from "../../core/shared/ppsdelay.ts";
import { type DeviceFeatures, FIXED_SLICE } from "../../core/shared/unitrecords.ts";
import { insist, wasRefused } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { pktgenStatus, pktgenStop } from "../../main/device/index.ts";
import { brief, duringCapture, failed, report, undone } from "../answers.ts";
import { die, given, inRange, type Options } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { type FeatureField, featuresOf, ppsScaleOf, stateWord, turn } from "../featureblock.ts";
import { type HeldUnit, hold } from "../hold.ts";
import { fixed } from "../output.ts";
import { refuseUnread } from "../strays.ts";
import { has, pick, type UnitDescription } from "../units.ts";

/** The switches, and the capability without which a unit's own choice holds. */
const SWITCHES: readonly [name: string, field: FeatureField, label: string, needs?: string][] = [
  ["keepcrcerrors", "TransmitCrcErrors", "Transmit CRC errors"],
  ["keepcrc32", "KeepCRC32Field", "Keep CRC32 field"],
  ["disablea", "DisablePortA", "Disable port A", "dualPorts"],
  ["disableb", "DisablePortB", "Disable port B", "dualPorts"],
  ["inline", "InlineMode", "Inline mode", "spanMode"],
  ["loopback", "Loopback", "Loopback", "loopback"],
  ["timestamps", "EnableTimestamps", "Timestamps in packets"],
  ["syncts", "SyncTimestamps", "Synchronized timestamps"],
  ["autonega", "Autoneg1GPortA", "SFP port A 1G autonegotiation", "autoneg10G1G"],
  ["autonegb", "Autoneg1GPortB", "SFP port B 1G autonegotiation", "autoneg10G1G"],
];

const LONGEST = 0xffff;

async function features({ opts, words }: Call): Promise<Answer> {
  const unit = await pick(opts);
  const block = featuresOf(unit);
  const [word = "show"] = words;
  if (word === "show") return show(unit, block);
  if (word === "set") return set(unit, block, opts);
  if (word !== "save") return die(`unknown features command "${word}" - show, set or save`);
  refuseUnread(opts, "features save", "save");
  return (await saveFeatures(unit))
    ? brief(unit, "features saved", { saved: true })
    : failed(unit, "the device refused to save its features");
}

function show(unit: UnitDescription, block: DeviceFeatures): Answer {
  const rows = SWITCHES.map(([name, field, label, needs]) => ({
    switch: name,
    label,
    value: block[field] === 1,
    available: needs === undefined || has(unit, needs),
  }));
  const cutsAnywhere = has(unit, "slicingLength");
  const slicing = {
    switch: "slicing",
    label: "Packet slicing",
    value: block.Slicing === 1,
    length: cutsAnywhere ? block.SlicingLength : FIXED_SLICE,
    available: cutsAnywhere,
  };
  const antennaDelay = insist(() => capture.antennaDelay(unit.handle));
  const scale = has(unit, "gps") && ppsScaleOf(unit);
  const ppsCompensationNs = scale
    ? 0 - appliedSteps(block.PPSCompensation, scale) * scale.step
    : null;

  const forced = (row: { available: boolean }) => (row.available ? "" : " (forced)");
  const lines = rows.map((row) => `\t${row.label} : ${stateWord(row.value)}${forced(row)}`);
  lines.push(
    `\tPacket slicing : ${stateWord(slicing.value)} ${slicing.length} bytes${forced(slicing)}`,
  );
  if (ppsCompensationNs !== null) {
    lines.push(`\tPPS compensation : ${fixed(ppsCompensationNs, 2)} ns`);
  }
  if (antennaDelay !== null) lines.push(`\tGPS antenna cable delay : ${antennaDelay} ns`);
  return report(unit, ["Features Configuration :", ...lines], {
    features: rows,
    slicing,
    antennaDelay,
    ppsCompensationNs,
  });
}

async function set(unit: UnitDescription, asRead: DeviceFeatures, opts: Options): Promise<Answer> {
  const switches = SWITCHES.map(([name]) => name).join(" ");
  refuseUnread(opts, "features set", `${switches} slicing antennadelay save`);
  const block = { ...asRead };
  const changes = turn(block, opts, SWITCHES);
  const slicing = inRange(opts, "slicing", 0, LONGEST, `slicing takes a length of 0 to ${LONGEST}`);
  if (slicing !== undefined) {
    if (slicing > 0 && slicing !== FIXED_SLICE && !has(unit, "slicingLength")) {
      return die(
        `this device cuts at ${FIXED_SLICE} bytes alone: slicing takes 0 or ${FIXED_SLICE}`,
      );
    }
    block.Slicing = slicing > 0 ? 1 : 0;
    block.SlicingLength = slicing;
    changes.push(`slicing=${slicing}`);
  }
  const delay = inRange(
    opts,
    "antennadelay",
    0,
    LONGEST,
    `antennadelay takes a delay of 0 to ${LONGEST} ns`,
  );
  if (delay !== undefined && insist(() => capture.antennaDelay(unit.handle)) === null) {
    return undone(unit, "GPS antenna delay (GPS receiver, SW firmware 0.2.5.14)");
  }
  const saved = given(opts, "save");
  if (changes.length === 0 && delay === undefined && !saved) return die("nothing to set");

  const refusal = block.KeepCRC32Field !== asRead.KeepCRC32Field && duringCapture(unit);
  if (refusal) return refusal;
  const joined = block.InlineMode > asRead.InlineMode ? await hold(unit) : null;
  if (changes.length > 0 && !(await writeFeatures(unit, block, asRead))) {
    return failed(unit, "the device refused the write");
  }
  const heard = joined && fallSilent(unit, joined);
  if (heard) return failed(unit, `the unit is inline, but ${heard} in the live link`);
  if (delay !== undefined) {
    if (!capture.setAntennaDelay(unit.handle, delay)) {
      return failed(unit, "the device refused the antenna delay");
    }
    changes.push(`antennadelay=${delay}`);
  }
  if (saved && !(await saveFeatures(unit))) {
    return failed(unit, "the device refused to save its features");
  }
  const what = changes.join(", ") || "nothing changed";
  return brief(unit, `${what}${saved ? " (saved)" : ""}`, { set: changes, saved });
}

/**
 * Into a live link no unit may go on sending, neither frames nor as a tunnel's endpoint. Answers what
 * could not be kept from it.
 */
function fallSilent(unit: UnitDescription, { device, info }: HeldUnit): string | null {
  /** What the unit lacks it does not refuse, but does not know. */
  const isObeyed = (order: () => boolean | null) => insist(order) || !wasRefused();
  const endpoint = (port: number) => capture.tunnelEndpointSet(unit.handle, port, false, [], 0);
  const endpoints = BOTH.map((port) => isObeyed(() => endpoint(port)));
  const generators = BOTH.map((port) => isObeyed(() => capture.pktGenStop(unit.handle, port)));
  // What it is may not have been told when the unit was found.
  const mayGenerate = hasGenerator(info) || runsGenerator(device) !== false;
  if (mayGenerate && !benchlock.heldElsewhere(unit.mac)) {
    const status = pktgenStatus(device, 0);
    const isKnown = status !== null || wasRefused();
    const stopped = pktgenStop(device, 0);
    if (stopped && status?.running) console.error("the generator has stopped: the link is live");
    generators.push(stopped || !isKnown || status?.running === false);
  }
  if (!endpoints.every(Boolean)) return "its tunnel endpoint still answers";
  return generators.every(Boolean) ? null : "its generator still sends";
}

export const commands: Commands = { features };

export const changes: Changes = ["features set|save"];
