/** Standard output and the forms in which numbers and bytes appear on it. */

import { setTimeout } from "node:timers/promises";

let mustFinish = false;

/** Writes a line to standard output. */
export function OUT(line: string): void {
  process.stdout.write(`${line}\n`);
}

/**
 * A reader that closes the pipe early (`| head`) has seen enough: the run ends there, and well. Any
 * other failure on standard output ends it as failed.
 */
export function guardOutput(): void {
  process.stdout.on("error", (error: NodeJS.ErrnoException) => {
    const closed = error.code === "EPIPE";
    if (!mustFinish) process.exit(closed ? 0 : 1);
    if (!closed) process.exitCode = 1;
  });
  // A message that cannot be written changes nothing about the run.
  process.stderr.on("error", () => {});
}

/**
 * From here on the run goes through to its end, though its output is closed, its terminal goes away
 * or the user interrupts it. A command calls this before it starts a write that must not stop half
 * way.
 */
export function finishWhateverHappens(): void {
  if (mustFinish) return;
  mustFinish = true;
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => {});
}

/** Completes once everything written to standard output has been handed on. */
export function flushed(): Promise<void> {
  return new Promise((resolve) => {
    process.stdout.write("", () => resolve());
  });
}

let grouping: Intl.NumberFormat | undefined;

/** A number grouped by thousands, in the same way on every machine. */
export function num(value: number | bigint): string {
  grouping ??= new Intl.NumberFormat("en-US", { signDisplay: "negative" });
  return grouping.format(value);
}

/** A number with that many decimals; what rounds to zero has no minus sign. */
export function fixed(value: number, decimals: number): string {
  const text = value.toFixed(decimals);
  return Number(text) === 0 ? text.replace("-", "") : text;
}

/** At least that many digits. */
export function hex(value: number | bigint, digits: number): string {
  return value.toString(16).padStart(digits, "0");
}

export function hex2(value: number): string {
  return hex(value, 2);
}

export function hex4(value: number): string {
  return hex(value, 4);
}

/** One line for every 16 bytes: the address, the bytes, the bytes as characters. */
export function hexdump(bytes: Uint8Array, start = 0): string[] {
  const lines: string[] = [];
  for (let at = 0; at < bytes.length; at += 16) {
    const row = [...bytes.subarray(at, at + 16)];
    const characters = row.map((byte) =>
      byte >= 0x20 && byte <= 0x7e ? String.fromCharCode(byte) : ".",
    );
    const numbers = row.map(hex2).join(" ").padEnd(48);
    lines.push(`${hex4(start + at)}  ${numbers} ${characters.join("")}`);
  }
  return lines;
}

/** One JSON document; 64-bit integers become decimal texts and bytes hexadecimal ones. */
export function jsonText(record: unknown): string {
  return JSON.stringify(
    record,
    function (this: Record<string, unknown>, key, value: unknown) {
      // A buffer arrives here as its own JSON form, so the member itself is looked at.
      const member = this[key];
      if (member instanceof Uint8Array) return Buffer.from(member).toString("hex");
      return typeof value === "bigint" ? value.toString() : value;
    },
    2,
  );
}

/** Waits and holds the thread; for polls of the device library alone. */
export function nap(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}

/** Waits while timers and input go on. */
export async function sleep(ms: number): Promise<void> {
  await setTimeout(ms);
}
