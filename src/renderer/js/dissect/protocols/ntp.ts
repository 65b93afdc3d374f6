/*
 * Shows an NTP message as flags, clock figures and four timestamps, with the bytes behind them as
 * data. The mode in the first byte decides how much of this applies: control and private messages
 * get only their flags and a data node. The length is checked against the mode before anything
 * else is read, and the later reads rely on that.
 */
import { be32, hex, type Names, named, nameOf, printable, txt } from "../bytes.ts";
import { BYTES, bits, type Dissector, data, type FrameNode, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";

// Network Time Protocol: RFC 5905.
//
//  Message    leap 2 bits, version 3, mode 3 | stratum 1 | poll 1 | precision 1 | root delay 4 |
//             root dispersion 4 | reference 4 | four timestamps 8 … | extensions …
//  Timestamp  seconds since 1900 4 | their fraction 4

const MESSAGE = 48;
/** 1970 in seconds since 1900. */
const UNIX_EPOCH = 2208988800;
/**
 * This mode and the one above it, private, have a layout of their own.
 */
const CONTROL = 6;

const NTP_MODE: Names = [
  "reserved",
  "symmetric active",
  "symmetric passive",
  "client",
  "server",
  "broadcast",
  "control",
  "private",
];

const modeText = (mode: number) => named(NTP_MODE, mode);

function ntpTime(f: Uint8Array, at: number): string {
  const seconds = be32(f, at);
  const fraction = be32(f, at + 4);
  // Zero means that no time was set. Without this test it would come out as the start of the next
  // era, in 2036.
  if (seconds === 0 && fraction === 0) {
    return "0 (not set)";
  }
  // The count starts anew in 2036; until then its highest bit has been set since 1968.
  const era = seconds < 2 ** 31 ? 2 ** 32 : 0;
  // The era is added in seconds, before the change to milliseconds. A fraction just below one
  // second can round to 1000 ms, which then carries into the next second; the hexadecimal form
  // beside the date stays exact.
  const ms = (era + seconds - UNIX_EPOCH) * 1000 + Math.round((fraction / 2 ** 32) * 1000);
  const date = new Date(ms).toISOString().replace("T", " ").replace("Z", " UTC");
  return `${date} (${hex(seconds, 8)}.${fraction.toString(16).padStart(8, "0")})`;
}

function time(key: string, name: string, f: Uint8Array, at: number): FrameNode {
  const made = field(key, name, ntpTime(f, at), at, 8);
  made.ed = BYTES;
  return made;
}

/**
 * Sixteen bits of whole seconds and sixteen of fraction: 0x00018000 is 98304 / 65536, shown as
 * 1.500000 s.
 */
const short = (f: Uint8Array, at: number) => `${(be32(f, at) / 65536).toFixed(6)} s`;

const ntp: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  // An empty payload counts as mode 0 here and so ends up in the truncated case below.
  const first = at < end ? (f[at] as number) : 0;
  const mode = first & 7;
  // Control and private messages share only the first byte with the others.
  const timeless = mode >= CONTROL;
  // Control and private messages need just the byte they share with the others; the rest need the
  // full 48.
  if (end - at < (timeless ? 1 : MESSAGE)) {
    push(ctx, data(f, at, end, "Truncated NTP"));
    return;
  }
  const title = `Network Time Protocol (${nameOf(NTP_MODE, mode)})`;
  const { children } = push(ctx, layer("ntp", title, at, end - at));
  // From the top, the byte holds two bits of leap, three of version and three of mode: 0x24 is 0,
  // 4 and 4.
  const flags = field("flags", "Flags", hex(first, 2), at, 1);
  flags.children.push(
    bits(f, "li", "Leap indicator", at, 1, 6, 2),
    bits(f, "vn", "Version", at, 1, 3, 3),
    bits(f, "mode", "Mode", at, 1, 0, 3, { show: modeText }),
  );
  children.push(flags);
  if (!timeless) {
    const stratum = f[at + 1] as number;
    // At stratum 0 and 1 the reference is a short code in letters. From 2 on it identifies another
    // server, so it is shown as a number even if its bytes happen to be printable.
    const code = stratum < 2 && printable(f, at + 12, at + 16);
    // The precision is a signed power of two. Shifting it up by 24 bits and back spreads its sign,
    // so 0xe9 is shown as -23.
    children.push(
      field("stratum", "Stratum", stratum, at + 1, 1),
      field("poll", "Poll", f[at + 2], at + 2, 1),
      field("precision", "Precision", ((f[at + 3] as number) << 24) >> 24, at + 3, 1),
      field("rootdelay", "Root delay", short(f, at + 4), at + 4, 4),
      field("rootdisp", "Root dispersion", short(f, at + 8), at + 8, 4),
      field(
        "refid",
        "Reference ID",
        code ? txt(f, at + 12, at + 16) : hex(be32(f, at + 12), 8),
        at + 12,
        4,
      ),
      time("reft", "Reference timestamp", f, at + 16),
      time("orgt", "Origin timestamp", f, at + 24),
      time("rect", "Receive timestamp", f, at + 32),
      time("xmt", "Transmit timestamp", f, at + 40),
    );
  }
  // Behind a full message this is where extensions start; behind the flags of a control or private
  // message, all of its contents.
  const rest = at + (timeless ? 1 : MESSAGE);
  if (rest < end) {
    children.push(data(f, rest, end));
  }
};

export const ntpFamily: Family = {
  udp: { 123: ntp },
  short: { ntp: "NTP" },
};
