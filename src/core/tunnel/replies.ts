/** What an endpoint does with the frames it reads, and how it sends its own. */

import { setTimeout as sleep } from "node:timers/promises";
import * as capture from "../../main/capture.ts";
import * as device from "../../main/device/index.ts";
import { messageOf } from "../shared/failure.ts";
import { ROUTE_PER_FRAME } from "../shared/generatorframe.ts";
import { BOTH } from "../shared/ports.ts";
import { wording } from "../shared/wording.ts";
import { ipToString, parseMac } from "./addresses.ts";
import { type ArpRequest, classify, type EchoRequest, type TunnelPacket } from "./classify.ts";
import { answersPing } from "./endpoint.ts";
import { arpReply, gratuitousArp, icmpEchoReply } from "./frames.ts";
import { countTunnel } from "./kinds.ts";
import { generatorIsTaken, type Outgoing, ownMacs, type Run, vidOf } from "./run.ts";

/** The bytes are good during the call only. */
export function onFrame(run: Run, frame: Uint8Array): void {
  const [a, b] = run.ports;
  const found = classify(frame, [a.enabled ? a.ip : null, b.enabled ? b.ip : null]);
  if (!found) return;
  if (found.kind === "other") {
    run.ports[found.port].tally.otherFrames++;
    return;
  }
  // An announcement of the endpoint's own, looped back.
  if (found.kind === "arp-request" && ownMacs(run).includes(found.senderMac)) return;
  learnVid(run, found);
  if (found.kind === "arp-request") answerArp(run, found);
  else if (found.kind === "icmp-echo") answerPing(run, found, frame);
  else countTunnel(run.ports[found.port], found, frame);
}

/** The endpoint lives in the VLAN of what arrives, unless it was given one. */
function learnVid(run: Run, { port, vid }: ArpRequest | EchoRequest | TunnelPacket): void {
  const { vlanId, learned } = run.ports[port];
  if (vlanId !== 0 || vid === 0 || vid === learned.vid) return;
  learned.vid = vid;
  run.ports[port].behind = true;
}

function answerArp(run: Run, { port: index, vid, senderMac, senderIp }: ArpRequest): void {
  const port = run.ports[index];
  const toMac = parseMac(senderMac);
  if (port.device || !port.ip || !toMac || !allowReply(run)) return;
  const { tally } = port;
  const lastRequester = `${senderMac} (${ipToString(senderIp)})`;
  const sent = () =>
    Object.assign(tally, { replies: tally.replies + 1, lastReply: Date.now(), lastRequester });
  send(run, [{ data: arpReply(port.mac, port.ip, toMac, senderIp, vid), port: index, sent }]);
}

function answerPing(run: Run, { port: index, l3 }: EchoRequest, frame: Uint8Array): void {
  const port = run.ports[index];
  if (port.device && answersPing(run.unit)) return;
  const data = icmpEchoReply(frame, l3);
  if (!data || !allowReply(run)) return;
  const { tally } = port;
  const sent = () => Object.assign(tally, { echoes: tally.echoes + 1, lastEcho: Date.now() });
  send(run, [{ data, port: index, sent }]);
}

const REPLIES_PER_SECOND = 50;
/** Each takes the unit some 80 ms: more would be answered too late to be of use. */
const MOST_WAITING = 50;

function allowReply(run: Run): boolean {
  const now = performance.now();
  if (now - run.budgetAt >= 1000) Object.assign(run, { budget: REPLIES_PER_SECOND, budgetAt: now });
  const allowed = run.budget > 0 && run.shots.length < MOST_WAITING && !generatorIsTaken(run);
  if (allowed) run.budget--;
  else run.dropped++;
  return allowed;
}

/** Tells the neighbours the address of each port that the unit does not announce itself. */
export function announce(run: Run): void {
  run.announcedAt = performance.now();
  const frames = run.ports.flatMap((port): Outgoing[] => {
    const { enabled, ip, mac, index, tally } = port;
    if (!enabled || !ip || port.device) return [];
    const sent = () =>
      Object.assign(tally, { announcements: tally.announcements + 1, lastAnnounce: Date.now() });
    return [{ data: gratuitousArp(mac, ip, vidOf(port)), port: index, sent }];
  });
  if (frames.length > 0) send(run, frames);
}

function send(run: Run, frames: Outgoing[]): void {
  run.shots.push(frames);
  if (!run.shooting) void shootAll(run);
}

/** Each shot holds the thread: between two of them, everything else gets its turn. */
async function shootAll(run: Run): Promise<void> {
  run.shooting = true;
  for (let shot = run.shots[0]; shot; shot = run.shots[0]) {
    await sleep(0);
    // Emptied meanwhile, by the end of the run.
    if (run.shots.shift() !== shot || generatorIsTaken(run)) continue;
    try {
      run.error = capture.unlogged(() => shoot(run.unit.device, shot)) ?? run.error;
    } catch (failure) {
      run.error = messageOf(failure);
    }
  }
  run.shooting = false;
}

const GAP_WORDS = 16;
const REFUSED_START = wording("the generator refused to start");

/** Answers why not everything was sent; null when the frames are out. */
function shoot(
  unit: device.Device,
  frames: readonly Outgoing[],
  route = ROUTE_PER_FRAME,
): string | null {
  const table = frames.map(({ data, port }) => ({
    data: Buffer.from(data),
    port,
    gapWords: GAP_WORDS,
  }));
  if (!device.pktgenLoad(unit, 0, table)) return wording("the generator refused the frame");
  if (device.pktgenRoute(unit, route)) {
    if (!device.pktgenStart(unit, 0, GAP_WORDS, table.length)) return REFUSED_START;
    for (const { sent } of frames) sent();
    return null;
  }
  if (route !== ROUTE_PER_FRAME) return REFUSED_START;
  // Older bitstreams send a whole table to one port.
  const failures = BOTH.map((port) => {
    const own = frames.filter((frame) => frame.port === port);
    return own.length > 0 ? shoot(unit, own, 1 << port) : null;
  });
  return failures.find((failure) => failure !== null) ?? null;
}
