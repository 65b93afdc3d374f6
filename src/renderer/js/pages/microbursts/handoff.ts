/** From picked bursts to their packets in Wireshark. */

import { capturePlace } from "../../diskcapture/place.ts";
import { t } from "../../i18n.ts";
import type { DeviceRecord } from "../../types.ts";
import type { Picked, SenderLine } from "./rows.ts";

/** An instant is the time of the reading that brought the finished second: up to 3 s after it. */
const BEFORE_S = 3;
const AFTER_S = 1;

const FIRST_ONLY = "Only the first of several capture files was opened: {error}";

export interface Selected {
  /** Seconds since the epoch. */
  readonly lo: number;
  readonly hi: number;
  /** A display filter over those seconds and senders. */
  readonly filter: string;
}

function senderTerm({ hasIp, ip, mac }: SenderLine["who"]): string {
  if (!hasIp || !ip) return `eth.src == ${mac}`;
  return `${ip.includes(":") ? "ipv6.src" : "ip.src"} == ${ip}`;
}

export function selectedSpan(picked: readonly Picked[]): Selected | null {
  let [lo, hi] = [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY];
  const senders = new Set<string>();
  for (const { line, whole, events } of picked) {
    const shown = whole ? line.children : events;
    for (const when of shown.length > 0 ? shown.map((event) => event.when) : line.times) {
      lo = Math.min(lo, when - BEFORE_S);
      hi = Math.max(hi, when + AFTER_S);
    }
    if (!line.who.multi) senders.add(senderTerm(line.who));
  }
  if (lo > hi) return null;
  const span = `frame.time_epoch >= ${lo.toFixed(3)} && frame.time_epoch <= ${hi.toFixed(3)}`;
  const from = senders.size > 0 ? ` && (${[...senders].join(" || ")})` : "";
  return { lo, hi, filter: span + from };
}

/** Answers what the user is to be told; nothing when Wireshark opens with all of it. */
export async function openInWireshark(
  device: DeviceRecord | null,
  { lo, hi, filter }: Selected,
): Promise<string> {
  if (device?.elsewhere) {
    const answer = await kelvane.wiresharkLiveFilter(filter);
    return answer.error ?? "Filter sent to the live capture in Wireshark";
  }
  const place = capturePlace(device?.mac);
  if (!place) return "No capture of this Kelvane to open: capture first";
  const { directory: dir, pattern } = place;
  const answer = await kelvane.wiresharkOpenEvents({ dir, pattern, lo, hi, filter });
  if (answer.error !== undefined) return answer.error;
  return answer.unmerged ? t(FIRST_ONLY, { error: t(answer.unmerged) }) : "";
}
