/*
 * Shows a Syslog message as a priority and its text, and lets facility and severity be edited one
 * by one. Both live in a single decimal number, so their nodes span the same digits, and partEdit
 * supplies each with a way to read its part and to write it without changing the other. Text
 * without a valid priority is shown whole as the message.
 */
import { join, type Names, named, nameOf, txt } from "../bytes.ts";
import {
  type Dissector,
  type EditDescriptor,
  type FrameNode,
  field,
  layer,
  push,
} from "../nodes.ts";
import type { Family } from "../sets.ts";
import { tfield } from "./fields.ts";

// Syslog: RFC 3164.
//
//  "<" | priority, one to three digits … | ">" | message …
//
// The priority is the facility times 8 and the severity.

const FACILITY: Names = [
  "kernel",
  "user",
  "mail",
  "daemon",
  "auth",
  "syslog",
  "lpr",
  "news",
  "uucp",
  "cron",
  "authpriv",
  "ftp",
  "ntp",
  "audit",
  "alert",
  "clock",
  "local0",
  "local1",
  "local2",
  "local3",
  "local4",
  "local5",
  "local6",
  "local7",
];

const SEVERITY: Names = [
  "emergency",
  "alert",
  "critical",
  "error",
  "warning",
  "notice",
  "informational",
  "debug",
];

const ENCODER = new TextEncoder();

/** Types back one of the two numbers that the priority's digits hold together. */
function partEdit(most: number, unit: number): EditDescriptor {
  const partOf = (priority: number) => (unit === 1 ? priority % 8 : Math.floor(priority / unit));
  const priorityAt = (f: Uint8Array, at: number, len: number) => Number(txt(f, at, at + len));
  return {
    t: "custom",
    read: (f, at, len) => String(partOf(priorityAt(f, at, len))),
    write: (f, at, len, text) => {
      const part = Number(text);
      // Number alone would also take an empty text as 0, and signs, fractions or exponents.
      if (!/^(\d+|0x[0-9a-f]+)$/i.test(text)) {
        return { error: "Type a whole number, decimal or 0x hexadecimal" };
      }
      if (part > most) {
        return { error: "Too large for this field: {max} at most", max: String(most) };
      }
      const old = priorityAt(f, at, len);
      // Adds only the difference, which leaves the other part alone. Facility 16 on 34 gives 34 +
      // (16 − 4) × 8 = 130.
      const digits = ENCODER.encode(String(old + (part - partOf(old)) * unit));
      const out = join(f.subarray(0, at), digits, f.subarray(at + len));
      // The digits may grow or shrink, and delta tells by how many bytes: 34 to 130 is 1, 34 to 2
      // is −1.
      return { data: out, at, delta: digits.length - len };
    },
  };
}

const FACILITY_EDIT = partEdit(23, 8);
const SEVERITY_EDIT = partEdit(7, 1);

function priorityField(f: Uint8Array, from: number, to: number, shown: string): FrameNode {
  const priority = Number(txt(f, from, to));
  const facility = priority >> 3;
  const made = tfield("pri", "Priority", f, from, to);
  // Replaces the bare digits with number and names, such as "34: auth.critical".
  made.value = `${priority}: ${shown}`;
  const part = (key: string, name: string, value: string, ed: EditDescriptor) => {
    // No byte border lies between the halves, so each covers all the digits.
    const half = field(key, name, value, from, to - from);
    half.ed = ed;
    return half;
  };
  made.children.push(
    part(
      "facility",
      "Facility",
      `${nameOf(FACILITY, facility) ?? "?"} (${facility})`,
      FACILITY_EDIT,
    ),
    part("severity", "Severity", named(SEVERITY, priority & 7), SEVERITY_EDIT),
  );
  return made;
}

const syslog: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const message = push(ctx, layer("syslog", "Syslog message", at, end - at));
  // Six bytes are enough for "<", three digits and ">". With four digits the pattern fails and
  // there is no priority.
  const digits = /^<(\d{1,3})>/.exec(txt(f, at, Math.min(at + 6, end)))?.[1];
  if (digits === undefined) {
    message.children.push(tfield("msg", "Message", f, at, end));
    return;
  }
  const facility = Number(digits) >> 3;
  const shown = `${nameOf(FACILITY, facility) ?? facility}.${nameOf(SEVERITY, Number(digits) & 7)}`;
  // The place of ">". For "<34>su failed" it is at + 3, and the message starts one behind it.
  const stop = at + 1 + digits.length;
  message.name += `: ${shown}`;
  message.children.push(
    priorityField(f, at + 1, stop, shown),
    tfield("msg", "Message", f, stop + 1, end),
  );
};

export const syslogFamily: Family = {
  udp: { 514: syslog },
  short: { syslog: "Syslog" },
};
