/**
 * The control functions of the simulated device library: what tests and the command line do to the
 * units from outside. A refusal is told on the error stream by the library itself.
 */

import { koffi } from "../src/core/basics/native.ts";

/** The library refused; its reason stands on the error stream. */
export class Refused extends Error {}

type Code = number;

interface Control {
  reset(unit: string): Code;
  add(unit: string, like: string): Code;
  plug(unit: string): Code;
  unplug(unit: string): Code;
  set(unit: string, key: string, value: string): Code;
  get(unit: string, key: string, out: Buffer, length: number): Code;
  fail(unit: string, call: string, code: number, times: number): Code;
  play(unit: string, port: number, path: string, rate: number, loops: number): Code;
  sent(unit: string, port: number, path: string): Code;
}

const TOO_SMALL = -10;

let control: Control | undefined;

function bound(): Control {
  if (control) return control;
  const path = process.env.KELVANE_API_LIBRARY;
  if (!path) throw new Error("KELVANE_API_LIBRARY does not name the simulated library");
  const library = koffi().load(path);
  control = {
    reset: library.func("int32_t KelvaneSimReset(str unit)"),
    add: library.func("int32_t KelvaneSimAdd(str unit, str like)"),
    plug: library.func("int32_t KelvaneSimPlug(str unit)"),
    unplug: library.func("int32_t KelvaneSimUnplug(str unit)"),
    set: library.func("int32_t KelvaneSimSet(str unit, str key, str value)"),
    get: library.func("int32_t KelvaneSimGet(str unit, str key, void* out, int32_t length)"),
    fail: library.func("int32_t KelvaneSimFail(str unit, str call, int32_t code, int32_t times)"),
    play: library.func(
      "int32_t KelvaneSimPlay(str unit, uint32_t port, str path, double rate, int32_t loops)",
    ),
    sent: library.func("int32_t KelvaneSimSent(str unit, uint32_t port, str path)"),
  };
  return control;
}

function check(code: Code, what: string): void {
  if (code !== 0) throw new Refused(`${what}: ${code}`);
}

/** `*`: the default fleet anew, all of it unplugged. A unit: its start values. */
export function simReset(unit = "*"): void {
  check(bound().reset(unit), `reset ${unit}`);
}

/** A new, unplugged unit with the start values of another. */
export function simAdd(unit: string, like: string): void {
  check(bound().add(unit, like), `add ${unit} ${like}`);
}

export function simPlug(unit = "*"): void {
  check(bound().plug(unit), `plug ${unit}`);
}

export function simUnplug(unit = "*"): void {
  check(bound().unplug(unit), `unplug ${unit}`);
}

export function simSet(unit: string, key: string, value: string | number): void {
  check(bound().set(unit, key, String(value)), `set ${unit} ${key}=${value}`);
}

export function simGet(unit: string, key: string): string {
  for (let length = 1024; ; length *= 8) {
    const out = Buffer.alloc(length);
    const code = bound().get(unit, key, out, length);
    if (code === TOO_SMALL) continue;
    check(code, `get ${unit} ${key}`);
    return out.toString("utf8", 0, out.indexOf(0));
  }
}

/** The short names of all units, in the order in which they are plugged. */
export function simUnits(): string[] {
  return simGet("*", "units").split(" ");
}

/**
 * The next `times` calls of a function on a unit answer `code` and do nothing; -1 for ever, 0 ends
 * it. A positive `code` is a wait in ms before the normal answer.
 */
export function simFail(unit: string, call: string, code: number, times = 1): void {
  check(bound().fail(unit, call, code, times), `fail ${unit} ${call}`);
}

/** Plays a frame file onto the wire into a port; a rate of 0 keeps the file's own times. */
export function simPlay(unit: string, port: number, path: string, rate = 0, loops = 1): void {
  check(bound().play(unit, port, path, rate, loops), `play ${unit} ${path}`);
}

/** Writes every frame that left the port since the last call as a frame file. */
export function simSent(unit: string, port: number, path: string): void {
  check(bound().sent(unit, port, path), `sent ${unit} ${path}`);
}
