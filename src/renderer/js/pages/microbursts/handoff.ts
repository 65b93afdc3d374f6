/** From picked bursts to their packets in Wireshark. */

import { placeOfSpan } from "../../capturestrip.ts";
import { capturePlace } from "../../diskcapture/place.ts";
import { t } from "../../i18n.ts";
import type { DeviceRecord } from "../../types.ts";
import type { Picked, SenderLine } from "./rows.ts";

/** An instant is the time of the reading that brought the finished second: up to 3 s after it. */
const BEFORE_S = 3;
const AFTER_S = 1;

const FIRST_ONLY = "Only the first of several capture files was opened: {error}";

export interface Selected {
  /** Seconds since the epoch, by this computer's clock. */
  readonly lo: number;
  readonly hi: number;
  /** A display filter over those seconds and senders, by the unit's clock. */
  readonly filter: string;
}

function senderTerm({ hasIp, ip, mac }: SenderLine["who"]): string {
  if (!hasIp || !ip) return `eth.src == ${mac}`;
  return `${ip.includes(":") ? "ipv6.src" : "ip.src"} == ${ip}`;
}

export function selectedSpan(picked: readonly Picked[]): Selected | null {
  const seconds = picked.flatMap(({ line, whole, events }) => {
    const shown = (whole ? line.children : events).map(({ event }) => event);
    return shown.length > 0 ? shown : line.seconds;
  });
  if (seconds.length === 0) return null;
  const { lo, hi } = spanOf(seconds.map(({ when }) => when));
  const stamped = spanOf(seconds.map((second) => second.stamped));
  const [from, to] = [stamped.lo.toFixed(3), stamped.hi.toFixed(3)];
  const senders = new Set(
    picked.flatMap(({ line: { who } }) => (who.multi ? [] : senderTerm(who))),
  );
  const by = senders.size > 0 ? ` && (${[...senders].join(" || ")})` : "";
  return { lo, hi, filter: `frame.time_epoch >= ${from} && frame.time_epoch <= ${to}${by}` };
}

function spanOf(instants: readonly number[]) {
  const sorted = Float64Array.from(instants).sort();
  return { lo: (sorted.at(0) ?? 0) - BEFORE_S, hi: (sorted.at(-1) ?? 0) + AFTER_S };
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
  const place = (device && placeOfSpan(device.id, lo, hi)) ?? capturePlace(device?.mac);
  if (!place) return "No capture of this Kelvane to open: capture first";
  const { directory: dir, pattern } = place;
  const answer = await kelvane.wiresharkOpenEvents({ dir, pattern, lo, hi, filter });
  if (answer.error !== undefined) return answer.error;
  return answer.unmerged ? t(FIRST_ONLY, { error: t(answer.unmerged) }) : "";
}
