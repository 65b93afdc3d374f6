import { capsOf, legend } from "../../core/caps.ts";
import { heldElsewhere } from "../../core/capturelock.ts";
import { DROPPED_SLOT, PORT_SLOTS } from "../../core/shared/counters.ts";
import type { CapabilityEntry } from "../../core/shared/devices.ts";
import { BOTH, RJ45_SPEED } from "../../core/shared/ports.ts";
import { fpgaText } from "../../core/shared/versions.ts";
import { insist, wasRefused } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { ControlDevice } from "../../main/device/driver/control.ts";
import {
  failed,
  refusalText,
  refuse,
  report,
  unanswered,
  unitLine,
  unitRecord,
} from "../answers.ts";
import { letter } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { rateWord } from "../labels.ts";
import { hex2, hex4, num } from "../output.ts";
import { pick } from "../units.ts";
import { TOOL_VERSION } from "../version.ts";

const UNKNOWN = "not available";

async function version({ opts }: Call): Promise<Answer> {
  const unit = await pick(opts);
  const versions = capture.versions(unit.handle);
  const known = {
    cli: TOOL_VERSION,
    api: capture.apiVersion(),
    driver: versions?.driver ?? null,
    swFirmware: versions?.firmware ?? null,
    hwFirmware: versions ? fpgaText(versions.fpga) : null,
  };
  const lines = [
    `Command line utility version : ${known.cli}`,
    `Kelvane API version : ${known.api ?? UNKNOWN}`,
    `Driver version : ${known.driver ?? UNKNOWN}`,
    `SW firmware version : ${known.swFirmware ?? UNKNOWN}`,
    `HW firmware version : ${known.hwFirmware ?? UNKNOWN}`,
  ];
  return report(unit, lines, known);
}

const USB_MODES: Readonly<Record<number, string>> = {
  1: "Full speed (USB 1.1)",
  2: "High speed (USB 2)",
  3: "SuperSpeed (USB 3)",
};

async function info({ opts }: Call): Promise<Answer> {
  const unit = await pick(opts);
  const extra = capture.extraInfo(unit.handle);
  const identifier = capture.identifier(unit.handle);
  const family = capture.familyOf(unit.handle);
  const usb = extra && (USB_MODES[extra.usbMode] ?? "unknown");
  const lines: string[] = [];
  if (usb !== null) lines.push(`USB: ${usb}`);
  lines.push(`HW identifier: ${identifier === null ? UNKNOWN : `0x${hex4(identifier)}`}`);
  if (family !== null) lines.push(`Family: 0x${hex2(family)}`);
  return report(unit, lines, { usb, identifier, family });
}

async function capabilities({ opts, words }: Call): Promise<Answer> {
  if (words[0] === "legend") {
    const entries = legend().map(capability);
    return {
      record: entries,
      text: ["Capabilities:", ...entries.map((cap) => `\t${cap.label}: ${cap.description}`)],
    };
  }
  const unit = await pick(opts);
  const mask = capture.capabilities(unit.handle);
  const caps = capsOf(mask).map((cap) => ({ ...capability(cap), present: cap.present }));
  const hex = `0x${mask.toString(16)}`;
  const lines = [
    `Device's capabilities: (${hex})`,
    ...caps.map((cap) => `\t${cap.label}: ${cap.present ? "Yes" : "No"}`),
  ];
  return report(unit, lines, { mask: hex, capabilities: caps });
}

/** The members in the order in which scripts have always seen them. */
function capability({ key, bit, label, description }: CapabilityEntry): CapabilityEntry {
  return { key, bit, label, description };
}

async function portstatus({ opts }: Call): Promise<Answer> {
  const unit = await pick(opts);
  const status = insist(() => capture.linkStatus(unit.handle));
  if (!status) return unanswered(unit, " for its link status");
  const ports = status.rj45?.map(copperPort) ?? (status.sfp && cages(unit.handle, status.sfp));
  if (!ports) return refuse(unit, "port status");
  return report(
    unit,
    ports.map(({ line }) => `\t${line}`),
    { ports: ports.map(({ record }) => record) },
  );
}

function copperPort(status: capture.Rj45Port, index: number) {
  const port = letter(index);
  const speed = RJ45_SPEED[status.speed] ?? null;
  const up = speed !== null;
  const duplex = status.duplex === 0 ? "full" : "half";
  return {
    record: { port, up, speed, duplex },
    line: `Port ${port} : ${up ? `up, ${speed}, ${duplex} duplex` : "down"}`,
  };
}

function cages(handle: number, status: readonly capture.SfpPort[]) {
  // Asked once for both cages: the answer of a cage that does not tell its own rate.
  const both = insist(() => capture.speedMode10GAll(handle));
  return status.map(({ present, linkValid, linkUp }, index) => {
    const port = letter(index);
    const own = capture.speedMode10G(handle, index);
    const oneGig = own ?? (wasRefused() ? null : both);
    const speed = oneGig === null ? null : rateWord(oneGig);
    const up = present && linkValid ? linkUp : null;
    const state = !present ? "no module" : up === null ? "link state unknown" : up ? "up" : "down";
    return {
      record: { port, module: present, linkValid, up, speed },
      line: `Port ${port} : ${state}, ${speed ?? "rate unknown"}`,
    };
  });
}

async function statistics({ opts }: Call): Promise<Answer> {
  const unit = await pick(opts);
  const ask = () => new ControlDevice().counters(unit.handle);
  // Each model's reader is tried in turn, and the last one's code hides that the other was refused.
  const bank = ask() ?? ask();
  if (!bank) return unanswered(unit, " for its statistics");
  const { counters, dropped: softwareDropped } = bank;
  const at = (slot: number) => counters[slot] ?? 0;
  const ports = PORT_SLOTS.map((slots, port) => ({
    port: letter(port),
    frames: at(slots.valid),
    bytes: at(slots.bytes),
    crcErrors: at(slots.crcErrors),
    under64: at(slots.under64),
    over1518: at(slots.over1518),
  }));
  const hardwareDropped = at(DROPPED_SLOT);
  const lines = ports.map(
    ({ port, frames, bytes, crcErrors, under64, over1518 }) =>
      `\tPort ${port} : ${num(frames)} frames, ${num(bytes)} bytes, ${num(crcErrors)} CRC ` +
      `errors, ${num(under64)} under 64 bytes, ${num(over1518)} over 1518 bytes`,
  );
  lines.push(
    `\tDropped : ${num(hardwareDropped)} by the device, ${num(softwareDropped)} by the driver`,
  );
  return report(unit, lines, { ports, hardwareDropped, softwareDropped });
}

const CAPTURE_KINDS = {
  none: "no capture",
  disk: "a capture to disk (the driver writes the files)",
  memory: "a memory capture (Wireshark through the extcap, or another program)",
};

/** No kind tells it: scripts know those of old. */
const MIRRORED = "another program is capturing from this Kelvane";

async function capturestate({ opts }: Call): Promise<Answer> {
  const unit = await pick(opts);
  const state = capture.captureState(unit.handle);
  if (!state) {
    const newer = "1.4.36 / 1.13.2 / macOS 2.3.1.0 and newer can";
    return failed(unit, refusalText() ?? `this driver cannot say (${newer})`);
  }
  const { kind, running, statsValid, startMs, received, dropped, accepted } = state;
  const mirrored = kind !== "memory" && heldElsewhere(unit.mac);
  const found = [(running || !mirrored) && CAPTURE_KINDS[kind], mirrored && MIRRORED];
  const text = [`${unitLine(unit)}: ${found.filter(Boolean).join("; ")}`];
  const row = (label: string, value: string) => text.push(`\t${label.padEnd(15)}: ${value}`);
  if (running) {
    if (startMs !== null) row("since", new Date(startMs).toLocaleString());
    if (statsValid) {
      const count = (value: number | null) => value ?? "not known per port";
      for (const port of BOTH) {
        const counts = [
          `received ${count(received[port])}`,
          `kept ${count(accepted[port])}`,
          `dropped ${count(dropped[port])}`,
        ];
        row(`port ${letter(port)}`, counts.join(", "));
      }
    } else {
      row("counters", "not available (statistics off, or just started)");
    }
  }
  return { record: { ...unitRecord(unit), ...state, mirrored }, text };
}

export const commands: Commands = {
  version,
  info,
  capabilities,
  portstatus,
  statistics,
  capturestate,
};

export const changes: Changes = [];
