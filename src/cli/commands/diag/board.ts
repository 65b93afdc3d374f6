/*
 * Answers the `diag` verbs that work on the board itself: RGMII tuning, line-path setup, flash
 * erase and the port map. The verbs that write check their words and options first, then ask for
 * `--yes`, and only then call the device, so a typing slip changes nothing. Where a call brings
 * nothing, `undone` turns the library's last code into the reason, so no other library call may
 * come between the two.
 */
import { eraseFlash } from "../../../core/flashwrite.ts";
import { BOTH } from "../../../core/shared/ports.ts";
import * as capture from "../../../main/capture.ts";
import { brief, failed, refuse, report, undone } from "../../answers.ts";
import { die, given, inRange, letter, needYes, type Options, portOf, ranged } from "../../args.ts";
import type { Answer, Call } from "../../command.ts";
import { writeFlash } from "../../ending.ts";
import { hex, hex4 } from "../../output.ts";
import { pickNamed, type UnitDescription } from "../../units.ts";

type Words = readonly string[];

const WORD_MAX = 0xffff_ffff;

const SINGLE_PAIR = 21;
const BOTH_PORTS = 2;
const TX_UNDERFLOW = 0x100;
const TX_OVERFLOW = 0x200;

/**
 * Any verb but `set` only shows the status. `set` writes and then runs on into the same reading,
 * so its answer shows the registers as they are read after the write.
 */
export function rgmii(unit: UnitDescription, opts: Options, [verb]: Words): Answer {
  if (unit.type !== SINGLE_PAIR) return refuse(unit, "RGMII tuning (SPE only)");
  if (verb === "set") {
    const where = opts.get("port") ?? "both";
    // `both` is sorted out before `portOf`, which refuses it when asked for a write.
    const port = where === "both" ? BOTH_PORTS : portOf(opts, true);
    const flags = inRange(opts, "flags", 0, WORD_MAX) ?? 0;
    needYes(opts, "RGMII tuning of the PHYs");
    if (!capture.setRgmiiTuning(unit.handle, port, flags, !given(opts, "release"))) {
      return failed(unit, "the device refused the RGMII tuning");
    }
  }
  const words = capture.rgmiiStatus(unit.handle);
  if (!words) return undone(unit, "RGMII status (SPE only)");
  const ports = BOTH.map((port) => {
    // Two words belong to each port: port 0 reads words 0 and 1, port 1 words 2 and 3. Words
    // missing from a short answer count as 0.
    const [macCfg1 = 0, macCfg2 = 0] = words.slice(2 * port);
    const txUnderflow = (macCfg2 & TX_UNDERFLOW) !== 0;
    const txOverflow = (macCfg2 & TX_OVERFLOW) !== 0;
    return { port: letter(port), macCfg1, macCfg2, txUnderflow, txOverflow };
  });
  const lines = ports.map(({ port, macCfg1, macCfg2, txUnderflow, txOverflow }) => {
    const underflow = txUnderflow ? ", TX FIFO underflow" : "";
    const overflow = txOverflow ? ", TX FIFO overflow" : "";
    const state = `MAC_CFG_1 0x${hex4(macCfg1)}, MAC_CFG_2 0x${hex4(macCfg2)}`;
    return `Port ${port} : ${state}${underflow}${overflow}`;
  });
  return report(unit, lines, { ports });
}

/**
 * Both numbers are required: a missing word is no integer for `ranged` and ends the run with the
 * same message as one out of range. The answer repeats what was sent; nothing is read back.
 */
export function boardsetup(unit: UnitDescription, opts: Options, [bits, under]: Words): Answer {
  const value = ranged(bits, 0, WORD_MAX, "give <value> <mask>");
  const mask = ranged(under, 0, WORD_MAX, "give <value> <mask>");
  needYes(opts, "rewriting the line-path setup (relay, switches, PHY reset)");
  if (!capture.setBoardSetup(unit.handle, value, mask)) return undone(unit, "board setup");
  const what = `board setup 0x${hex(value, 1)} under mask 0x${hex(mask, 1)} written (volatile)`;
  return brief(unit, what, { value, mask });
}

const FLASHES = {
  sw: {
    kind: "fx3",
    name: "SW firmware flash",
    after: "the board then comes back in the USB boot loader",
  },
  hw: {
    kind: "fpga",
    name: "HW firmware flash",
    after: "the board then does nothing until an 'update --hw'",
  },
} as const;

export async function flash({ opts, words: [, verb] }: Call): Promise<Answer> {
  if (verb !== "erase") return die("diag flash: erase --sw|--hw --yes");
  // Equal means both or neither was given, and either way the flash to erase is not clear.
  if (opts.has("sw") === opts.has("hw")) {
    return die("give --sw (the SW firmware flash) or --hw (the HW firmware flash)");
  }
  const erased = opts.has("sw") ? "sw" : "hw";
  const { kind, name, after } = FLASHES[erased];
  // The consent is checked before a unit is even picked, and its message names the state in which
  // the erase leaves the board.
  needYes(opts, `erasing the ${name} (${after})`);
  const unit = await pickNamed(opts);
  if (!(await writeFlash(() => eraseFlash(unit.handle, kind)))) return undone(unit, "flash erase");
  return brief(unit, `${name} erased`, { erased });
}

/**
 * Whatever port A maps to other than 0 counts as crossed: a map of 1 and 0 adds the remark about
 * the cages, 0 and 1 does not.
 */
export function portmap(unit: UnitDescription): Answer {
  const [portA, portB] = capture.portMap(unit.handle);
  const crossed = portA === 0 ? "" : " (cages wired the other way round)";
  const what = `port A is the device's port ${portA}, port B its port ${portB}${crossed}`;
  return report(unit, [`Port map : ${what}`], { portA, portB });
}
