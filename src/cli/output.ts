/** Standard output and the forms in which numbers and bytes appear on it. */

/** Writes a line to standard output. */
export function OUT(line: string): void {
  process.stdout.write(`${line}\n`);
}

/** Completes once everything written there has been handed on; answers why it could not be. */
export function flushed(output: NodeJS.WriteStream): Promise<NodeJS.ErrnoException | null> {
  return new Promise((resolve) => {
    output.write("", (failure) => resolve(failure ?? null));
  });
}

/** A text with pieces from outside, such as a broken list: they give the terminal no orders. */
export function harmless(text: string): string {
  return text.replace(/[^\P{Cc}\n\t]/gu, "\ufffd");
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

/**
 * The number without what its computing left behind it: 5.199999999999999 is 5.2. One that the unit
 * gives with so many digits keeps them.
 */
function withoutRemains(value: number): number {
  const rounded = Number(value.toPrecision(15));
  return String(rounded).length < String(value).length - 3 ? rounded : value;
}

/**
 * One JSON document, on a line of its own or indented; 64-bit integers become decimal texts and
 * bytes hexadecimal ones.
 */
export function jsonText(record: unknown, indent = 2): string {
  return JSON.stringify(
    record,
    function (this: Record<string, unknown>, key, value: unknown) {
      // A buffer arrives here as its own JSON form, so the member itself is looked at.
      const member = this[key];
      if (member instanceof Uint8Array) return Buffer.from(member).toString("hex");
      if (typeof value === "bigint") return value.toString();
      return typeof value === "number" ? withoutRemains(value) : value;
    },
    indent,
  );
}
