/**
 * The endpoint service: takes the ports' settings, watches the unit's stream for what is sent to
 * them, and gives way to everybody else who wants that stream.
 */

import { insist, persist, wasRefused } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import * as device from "../../main/device/index.ts";
import { inOrder } from "../basics/inorder.ts";
import { isTested } from "../basics/testlock.ts";
import { unitLock } from "../basics/unitlock.ts";
import * as benchlock from "../benchlock.ts";
import { keepDetectors } from "../keepdetectors.ts";
import { blockReader } from "../memcapture/blockreader.ts";
import * as memcapture from "../memcapture.ts";
import { FPGA_KINDS } from "../shared/bitstreams.ts";
import { messageOf } from "../shared/failure.ts";
import type { PortIndex } from "../shared/ports.ts";
import type { EndpointConfig, TunnelStatus } from "../shared/tunnel.ts";
import { wording } from "../shared/wording.ts";
import { parseIp } from "./addresses.ts";
import { withoutPreamble } from "./classify.ts";
import { hwAble, hwApply, recall } from "./cut.ts";
import {
  ADDRESSED,
  answersArp,
  isSwitchedOff,
  pushEndpoint,
  SWITCHED_OFF,
  switchedOff,
} from "./endpoint.ts";
import { choose } from "./kinds.ts";
import { announce, onFrame } from "./replies.ts";
import {
  capturedElsewhere,
  type EndpointUnit,
  forgetRun,
  generatorIsTaken,
  makeRun,
  nothingLearned,
  type PauseReason,
  type Port,
  pausesOf,
  type Run,
  runOf,
} from "./run.ts";
import { status } from "./status.ts";

const ordered = inOrder<EndpointUnit>();

/** One call after the other: two ports must never end up with the same address. */
export function configure(
  unit: EndpointUnit,
  port: number,
  config: EndpointConfig,
): Promise<TunnelStatus | { error: string }> {
  return ordered(unit, async () => {
    const run = runOf(unit) ?? makeRun(unit);
    const chosen = run.ports[port ? 1 : 0];
    // What runs needs no second order, which would undo what a script has set over it since.
    if (!config.again || !chosen.enabled) {
      const error = await refusalOf(run, chosen.index, config);
      if (error) return { error };
      chosen.yields = config.again ? await scriptsWork(run, chosen, config) : null;
      if (!config.again) switchedOff[chosen.index].remove(unit.info.mac);
      if (!chosen.yields) await change(run, chosen, config);
    }
    return status(unit) as TunnelStatus;
  });
}

export const NEEDS_SPAN = wording("tunnel termination needs SPAN mode");

/** Null while the unit refuses to tell. */
async function isInline(unit: EndpointUnit): Promise<boolean | null> {
  const handle = await memcapture.ddHandleOf(unit);
  if (handle === null) return false;
  const features = insist(() => capture.featuresGet(handle));
  return !features && wasRefused() ? null : features?.InlineMode === 1;
}

const LAST_VLAN = 4094;

const vlanOf = ({ vlan }: EndpointConfig): number => Number(vlan) || 0;

/** Why the port keeps its settings; null when it can take the new ones. */
async function refusalOf(
  { unit, ports }: Run,
  index: PortIndex,
  config: EndpointConfig,
): Promise<string | null> {
  const port = ports[index];
  const other = ports[index ? 0 : 1];
  const ip = config.ip === undefined ? port.ip : (parseIp(config.ip)?.ip ?? null);
  if (config.enabled && config.ip !== undefined && !ip) return wording("not an IPv4 address");

  const isSame = ip?.every((byte, i) => byte === other.ip?.[i]);
  if ((config.enabled ?? port.enabled) && other.enabled && isSame) {
    return wording("the other port already answers for this address");
  }
  if (config.enabled && (await isInline(unit))) return NEEDS_SPAN;
  const vlan = vlanOf(config);
  if (vlan < 0 || vlan > LAST_VLAN || !Number.isInteger(vlan)) {
    return wording("VLAN must be 1 to 4094");
  }
  if (config.hw && !hwAble(unit)) {
    return wording("the hardware cut needs a newer HW firmware: update it on the Device page");
  }
  return null;
}

/** What a script has set up and an endpoint would end; null without any. */
async function scriptsWork(run: Run, port: Port, { ip }: EndpointConfig): Promise<string | null> {
  const { unit, timer } = run;
  const { ddHandle, info } = unit;
  if (isSwitchedOff(run, port)) return SWITCHED_OFF;
  const told = memcapture.hasHandle(ddHandle)
    ? await persist(() => capture.tunnelEndpointGet(ddHandle, port.index))
    : null;
  if (told?.enabled && told.ip !== parseIp(ip ?? "")?.ip.join(".")) {
    return ADDRESSED;
  }
  // Before there were two kinds of firmware, one did both. Its generator is the endpoint's from then on.
  const isOthers = !timer && !generatorIsTaken(run) && (info.fpga ?? 0) < FPGA_KINDS;
  return isOthers && (await persist(() => device.pktgenStatus(unit.device, 0)))?.running
    ? wording("off, for the packet generator is sending: Endpoint stops it")
    : null;
}

async function change(run: Run, port: Port, config: EndpointConfig): Promise<void> {
  const { unit } = run;
  const before = port.enabled ? String(port.ip) : null;
  if (config.ip !== undefined) {
    const parsed = parseIp(config.ip);
    port.ipText = config.ip;
    port.ip = parsed?.ip ?? null;
    port.prefix = parsed?.prefix ?? 24;
  }
  if (config.vlan !== undefined && vlanOf(config) !== port.vlanId) {
    port.vlanId = vlanOf(config);
    run.announcedAt = Number.NEGATIVE_INFINITY;
  }
  if (config.pick !== undefined) {
    const pick = config.pick === "auto" ? null : config.pick || null;
    if (pick !== port.pick) choose(port, pick);
  }
  port.hw.wanted = config.hw ?? port.hw.wanted;
  port.lastCut ??= config.lastCut ?? null;

  port.enabled = (config.enabled ?? port.enabled) && port.ip !== null;
  // Under another address it is a new endpoint: the tunnels' marks hold the old one.
  if (port.enabled && String(port.ip) !== before) switchOn(run, port);
  if (answersArp(unit)) await memcapture.ddHandleOf(unit);
  // A self test or stability bench would count what the unit announces: its end is waited for.
  const isToWait = port.enabled && (generatorIsTaken(run) || (await isInline(unit)) === null);
  if (isToWait) port.behind = true;
  else await bringInLine(run, port);
  if (!run.ports.some(({ enabled }) => enabled)) await disarm(run);
}

const TICK_MS = 100;

/** From here on the unit's generator is the service's. */
function switchOn(run: Run, port: Port): void {
  if (run.error === NEEDS_SPAN) run.error = null;
  if (!generatorIsTaken(run)) device.pktgenStop(run.unit.device, 0);
  port.learned = nothingLearned();
  run.announcedAt = Number.NEGATIVE_INFINITY;
  run.timer ??= setInterval(() => {
    run.ticking ??= tick(run)
      .catch((failure) => {
        run.error = messageOf(failure);
      })
      .finally(() => {
        run.ticking = undefined;
      });
  }, TICK_MS);
}

async function disarm(run: Run): Promise<void> {
  clearInterval(run.timer);
  run.timer = undefined;
  run.shots = [];
  await letGo(run);
  watchLock.release(run.unit.info.mac);
}

const ANNOUNCE_MS = 30_000;

/**
 * Recordings follow one another. A watch that began between two of them would empty the ring under the
 * next one, and switch the detectors that are being set there.
 */
const FREE_MS = 3000;

async function tick(run: Run): Promise<void> {
  const { unit, paused } = run;
  // What a closing program has given back stays so.
  if (paused.has("closing") || capture.flashWriter(unit.device.id)) return;
  const tested = isTested(unit.info.mac);
  if (tested) for (const { hw } of run.ports) hw.tested = true;
  if (isTaken(run, tested)) paused.add(wording("another program"));
  else paused.delete("another program");

  if (paused.size > 0) {
    run.freeSince = null;
    await unwatch(run);
  } else {
    // Counted from this look: a slow unit's reading may have kept the last one seconds away.
    run.freeSince ??= performance.now();
    if (run.watching || performance.now() - run.freeSince >= FREE_MS) await watch(run);
  }
  // The timer was stopped while this waited for the stream.
  if (!run.timer || generatorIsTaken(run)) return;
  const behind = run.ports.filter(isLeftBehind);
  const inline = (behind.length > 0 || announces(run)) && (await isInline(unit));
  if (inline === null) return;
  if (inline) {
    // Another program has joined the ports. Not waited for: the end waits for this.
    run.error = NEEDS_SPAN;
    for (const { index } of run.ports) void configure(unit, index, { enabled: false });
    return;
  }
  const ended = run.ports.filter((port) => port.enabled && isSwitchedOff(run, port));
  for (const port of ended) void ordered(unit, () => giveUp(run, port));
  if (ended.length > 0) return;
  for (const port of behind) await follow(run, port);
  if (!announces(run)) return;
  // A unit that refused its own endpoint may take it by now.
  for (const port of run.ports) {
    const isRefused = port.enabled && !port.device && answersArp(unit);
    if (isRefused || (await recall(run, port))) await bringInLine(run, port);
  }
  // Arming the stream would have thrown away an announcement sent before it.
  announce(run);
}

async function giveUp(run: Run, port: Port): Promise<void> {
  // A click may have taken it back meanwhile.
  if (!isSwitchedOff(run, port)) return;
  port.yields = SWITCHED_OFF;
  await change(run, port, { enabled: false });
}

const announces = ({ announcedAt }: Run) => performance.now() - announcedAt >= ANNOUNCE_MS;

/** Two programs' watches would take the stream from each other, and each miss most of it. */
const watchLock = unitLock("tunnel");

/** A watch gives way to every capture and holds no capture lock: it is no closed program's leftover. */
export const watchedElsewhere = (mac: string | null): boolean => watchLock.heldElsewhere(mac);

function isTaken(run: Run, tested: boolean): boolean {
  const { mac } = run.unit.info;
  if (!watchLock.take(mac)) return true;
  if (tested && !run.paused.has("self test")) return true;
  if (benchlock.heldElsewhere(mac)) return true;
  return run.watching ? memcapture.heldElsewhere(mac) : capturedElsewhere(run);
}

const READS_PER_TICK = 8;

async function watch(run: Run): Promise<void> {
  const { unit } = run;
  if (!run.watching) {
    const arm = () => memcapture.memStart(unit, { preemptible: true });
    if (!(await keepDetectors(unit, arm))) {
      run.error = unit.memRefused ? null : wording("the memory capture would not arm");
      return;
    }
    run.watching = true;
    run.reader = blockReader();
    run.error = null;
  }
  for (let read = 0; read < READS_PER_TICK; read++) {
    const bytes = memcapture.memRead(unit);
    // A short recording may be over before the next tick.
    if (!bytes) Object.assign(run, { watching: false, freeSince: null });
    if (!bytes?.length) return;
    run.reader(bytes, (frame) => onFrame(run, withoutPreamble(frame)));
  }
}

async function unwatch(run: Run): Promise<void> {
  if (!run.watching) return;
  run.watching = false;
  await memcapture.memStop(run.unit).catch(() => {});
}

/** A tick that is still arming the stream would else take it behind the back of who asked for it. */
async function letGo(run: Run): Promise<void> {
  await run.ticking;
  await unwatch(run);
}

async function bringInLine(run: Run, port: Port): Promise<void> {
  await recall(run, port);
  if (answersArp(run.unit)) pushEndpoint(run, port);
  else port.device = null;
  hwApply(run, port);
}

const FOLLOW_MS = 1000;

/** Traffic in two VLANs would otherwise have the unit written with every frame. */
const isLeftBehind = ({ enabled, behind, followedAt }: Port) =>
  enabled && behind && performance.now() - followedAt >= FOLLOW_MS;

/** Brings the unit in line with what the port's traffic taught. */
async function follow(run: Run, port: Port): Promise<void> {
  port.behind = false;
  port.followedAt = performance.now();
  await bringInLine(run, port);
  if (!port.device) run.announcedAt = Number.NEGATIVE_INFINITY;
}

/** Ends when the unit's stream is free. */
export async function pause(unit: EndpointUnit, reason: PauseReason): Promise<void> {
  pausesOf(unit).add(reason);
  const run = runOf(unit);
  if (run) await letGo(run);
}

export function resume(unit: EndpointUnit, reason: PauseReason): void {
  pausesOf(unit).delete(reason);
}

/** Ends the unit's endpoints and forgets them. What its own stage filters stays as it is. */
export function shutdown(unit: EndpointUnit): Promise<void> {
  return ordered(unit, async () => {
    const run = runOf(unit);
    if (!run) return;
    for (const port of run.ports) {
      // One whose start the unit did not confirm may answer all the same.
      const mayAnswer = port.device || (port.enabled && answersArp(unit));
      port.enabled = false;
      if (mayAnswer) pushEndpoint(run, port);
    }
    await disarm(run);
    forgetRun(unit);
  });
}
