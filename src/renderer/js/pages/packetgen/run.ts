/**
 * The unit's engine: loaded, started, stopped and followed. It runs by itself once it is started, also
 * when the page is gone, and a counted run ends by itself: what the unit says counts.
 */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import type { Reading } from "../../../../core/shared/reading.ts";
import { isProfiled } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import { pause } from "../../pause.ts";
import { createBehind } from "./behind.ts";
import { descriptorsOf } from "./descriptors.ts";
import { canHaveSent, isTypedForFull } from "./fulllink.ts";
import { atPortSpeeds } from "./gaps.ts";
import { firstPort } from "./outgoing.ts";
import type { PacketGen } from "./parts.ts";
import { createPps } from "./pps.ts";
import { hasShapes, isSameProfile } from "./profile.ts";
import type { PacketGenState } from "./records.ts";
import { overflowOf } from "./rows.ts";
import { sendable } from "./timing.ts";

export const SPAN_ONLY =
  "The generator only runs in SPAN mode: disable Inline and Loopback on the Ports page first.";
const REFUSED = "The device refused to start the generator.";
const UNANSWERED = "The device did not answer.";
const SILENT = "The device stopped answering. It restarts on its own - try again.";
const STOPPED = "The generator has stopped: Start sends the new list.";

/** A device host that dies or freezes under a load never answers it. */
const LOAD_MS = 30_000;

/**
 * `shape` gives the unit the traffic's shape, which counts by the frames that it was loaded with, and
 * answers why the unit does not keep to it.
 */
export function createEngine(
  { context, state }: Pick<PacketGen, "context" | "state">,
  shape: () => Promise<string | null>,
) {
  const id = context.deviceId();
  const pps = createPps({ context, state });
  const behind = createBehind({ context, state });
  let loads: Promise<unknown> = Promise.resolve();
  let starting: Promise<string | null> | null = null;
  let asking: Promise<boolean> | null = null;
  /** Under which the event log has the start; null for one that this page has not seen. */
  let startedPort: PortIndex | null = null;
  /** The page as the running engine goes by it, whatever it shows since; null while none runs. */
  let run: PacketGenState | null = null;
  /** The page as it was when it last started the engine; null where it has not. */
  let given: PacketGenState | null = null;
  /** When the engine was told to begin, and when it had begun. */
  let [told, begun] = [0, 0];
  /** A reading has told the ports' speeds. */
  let knowsSpeeds = false;

  /** Answers whether the ports are not the generator's; null when the unit does not say. */
  async function readMode(): Promise<boolean | null> {
    const features = await kelvane.featuresGet(id);
    if (!features) return null;
    const inline = features.InlineMode === 1 || features.Loopback === 1;
    state.change({ inline });
    return inline;
  }

  /** The whole list as it stands: the host writes no more of it than the unit lacks. */
  async function push(): Promise<string | null> {
    const { frames } = state.now;
    if (frames.length === 0) return null;
    const overflow = overflowOf(frames);
    if (overflow !== null) return overflow;
    state.change({ pushing: true });
    try {
      const load = kelvane.pktgenLoad(id, 0, descriptorsOf(state.now), false);
      const loaded = await Promise.race([load, pause(LOAD_MS)]);
      if (loaded) return await shape();
      if (loaded !== undefined) await sync(); // somebody else may have the generator by now
      return t(state.now.taken ?? (loaded === false ? "The device rejected the frames" : SILENT));
    } finally {
      state.change({ pushing: false });
    }
  }

  /** One after the other. Answers why the unit does not have the list; null when it has. */
  function load(): Promise<string | null> {
    const mine = loads.then(push);
    loads = mine.catch(() => {});
    return mine;
  }

  async function start(): Promise<string | null> {
    const asked = state.now;
    await readMode(); // it may have been changed on another page just now
    if (knowsSpeeds) state.change({ frames: atPortSpeeds(state.now) });
    const { inline, frames } = state.now;
    if (inline) return t(SPAN_ONLY);
    if (frames.length === 0) return t("Load frames from a capture file first.");
    if (sendable(frames).length === 0) return t("No frame is ticked to be sent.");
    const refusal = await load();
    if (refusal !== null) return refusal;
    const loaded = state.now;
    if (!follows(asked, loaded)) return t(STOPPED); // a load takes long enough for another click
    const { route, gap, count } = loaded;
    if ((await kelvane.pktgenRoute(id, route)) !== true) return t(REFUSED);
    const unaligned = await pps.apply();
    if (unaligned !== null) return unaligned;
    // all this may have taken seconds, in which the link went live
    const isInline = await readMode();
    if (isInline !== false) return t(isInline ? SPAN_ONLY : UNANSWERED);
    startedPort = firstPort({ route });
    told = performance.now();
    if ((await kelvane.pktgenStart(id, startedPort, gap, count)) !== true) return t(REFUSED);
    begun = performance.now();
    run = loaded;
    given = loaded;
    behind.starts(loaded);
    state.change({ running: true, sent: 0 });
    return null;
  }

  /** Answers why the engine goes on; null when it has stopped. */
  async function stop(): Promise<string | null> {
    state.change({ message: "" });
    const port = startedPort ?? firstPort(state.now);
    const stopped = (await kelvane.pktgenStop(id, port)) === true;
    if (stopped) state.change({ running: false });
    if (stopped || !(await sync())) return null;
    const refusal = t(state.now.taken ?? "The device refused the change.");
    state.change({ message: refusal });
    return refusal;
  }

  async function ask(): Promise<boolean> {
    const status = await kelvane.pktgenStatus(id, 0);
    if (status) state.change({ taken: null, ...status });
    if (status?.running === false) behind.ends();
    return state.now.running;
  }

  /** Asks the unit whether the engine runs; who asks meanwhile gets the same answer. */
  function sync(): Promise<boolean> {
    asking ??= ask().finally(() => {
      asking = null;
    });
    return asking;
  }

  /** None is wanted, and none there: also beside another program's run, which then goes on. */
  async function hasNoShape(now: PacketGenState): Promise<boolean> {
    if (now.shaping.mode !== "off") return false;
    if (!hasShapes(now)) return true;
    const held = await kelvane.pktgenProfileGet(id);
    return held !== null && !isProfiled(held);
  }

  /**
   * The page has started a full link, and its card has made the first shape for that: none sends more.
   * What a script has put in its place meanwhile has sent fewer frames, or more of shorter ones.
   */
  async function shapesFullLink({ shaping }: PacketGenState, now: PacketGenState) {
    if (!given || shaping.mode !== "off" || !isTypedForFull(given, now)) return false;
    const least = performance.now() - begun;
    const status = await kelvane.pktgenStatus(id, 0);
    return status !== null && canHaveSent(now, status.sent, least, performance.now() - told);
  }

  /**
   * Before the unit gets another shape: where that could be another load than anybody meant to
   * send, the engine stops. Answers whether the shape may change. `shown` is the page before it.
   */
  async function settle(shown = state.now): Promise<boolean> {
    if (!state.now.pushing) await starting; // else it is the start that gives the shape
    if (!(await sync())) return true; // a page that is new here does not know it yet
    const { now } = state;
    const before = run ?? shown;
    const goesOn =
      follows(before, now) || (await hasNoShape(now)) || (await shapesFullLink(before, now));
    if (state.now.shaping !== now.shaping) return settle(before); // while the unit was asked
    run = goesOn ? { ...before, shaping: now.shaping } : before;
    if (goesOn) return true;
    if ((await stop()) !== null) return false;
    state.change({ message: t(STOPPED) });
    return true;
  }

  return {
    readMode,
    sync,
    isResting: () => !state.now.running && starting === null,
    isBehind: behind.isBehind,

    /** For a new list that is not to be sent yet: why it cannot be is told on the page. */
    async load(): Promise<void> {
      const { running } = state.now;
      const refusal = await load();
      if (refusal !== null) state.change({ message: refusal });
      else if (running && !(await sync()) && !starting) state.change({ message: t(STOPPED) });
    },

    /** Answers why the engine was not started; null when it runs. */
    start(): Promise<string | null> {
      state.change({ message: "" });
      starting ??= start()
        .then((refusal) => {
          if (refusal !== null) state.change({ message: refusal });
          return refusal;
        })
        .finally(() => {
          starting = null;
        });
      return starting;
    },

    stop,
    settle,

    /** What every reading tells, whether the page is shown or not. */
    take({ pktgen, speedMode, links }: Reading): void {
      const { speedCur, linkUp } = state.now;
      if (speedMode) knowsSpeeds = true;
      state.change({
        ...pktgen,
        fpga: context.device()?.fpga ?? 0,
        speedCur: speedMode ? unlessSame(speedCur, speedMode) : speedCur,
        linkUp: links ? unlessSame(linkUp, [links.a, links.b]) : linkUp,
      });
      pps.count();
    },

    /** Once a second while the page is shown. */
    follow(): void {
      // one that another program started, or this page in an earlier life, is taken as shown
      run = state.now.running ? (run ?? state.now) : null;
      if (run && knowsSpeeds) behind.runs();
      if (!state.now.pushing) void sync();
      void pps.poll();
    },
  };
}

/**
 * Whether the page's shape is one that a running engine takes over: its own, or what became of it
 * in the shaping card while one stays on and its bounds in the same unit. Without a shape, the gaps
 * are in charge that nobody had a reason to set: most often the whole link.
 */
function follows(run: PacketGenState, now: PacketGenState): boolean {
  const { frames, route, shaping: before } = run;
  const { shaping, typedShape } = now;
  if (shaping.mode === "off" || before.mode === "off") return shaping.mode === before.mode;
  const isOwn = shaping === before;
  const isTyped = shaping === typedShape && shaping.domain === before.domain;
  // a list or an output that waits for the next start would make another load of the bounds
  return (isOwn || isTyped) && isSameProfile(now, { ...now, frames, route });
}

/** The old record, unless the new one says something else. */
const unlessSame = <Fact>(old: Readonly<PerPort<Fact>>, now: Readonly<PerPort<Fact>>) =>
  old[0] === now[0] && old[1] === now[1] ? old : now;
