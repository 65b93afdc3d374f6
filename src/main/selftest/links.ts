/** Whether the ports see each other, and at which speeds. */

import { hasHandle } from "../../core/memcapture.ts";
import type { PortIndex } from "../../core/shared/ports.ts";
import type { LinkReading } from "../../core/shared/reading.ts";
import { wording } from "../../core/shared/wording.ts";
import * as capture from "../capture.ts";
import type { SelfTest } from "./engine.ts";
import {
  advertise,
  areUp,
  type CopperSpeed,
  cageModes,
  cageText,
  copperText,
  ensureCopperSpeed,
  ensureSpeed,
  isAtSpeed,
  type Speed,
  waitLink,
} from "./speed.ts";
import { NO_LOOPBACK } from "./stream.ts";
import type { TestRun } from "./testrun.ts";

const NEEDS_CABLE = wording("the self test needs a patch cable between port A and port B");
const NOT_BACK = wording("the link did not come back within 12 s");

/** The traffic tests go by what it finds. */
export async function tLoopback(test: SelfTest, r: TestRun): Promise<void> {
  const links = await waitLink(test, 6000);
  noteLinks(r, links);
  const mode = portMode(test);
  if (mode) {
    r.note(wording("port mode"), `${mode} is enabled on the Ports page`);
  } else if (test.modeChanged) {
    const was = `${test.modeChanged} was on`;
    r.note(wording("port mode"), `${was} - the run switched to SPAN and puts it back at the end`);
  }
  test.loopback = r.checkOr(
    wording("both ports are up"),
    areUp(links),
    mode
      ? `${mode} mode is on: turn it off on the Ports page - the ports cannot see each other in it`
      : NEEDS_CABLE,
  );
  if (test.loopback) r.headline("both ports up");
  else if (mode) r.headline(`${mode} mode is on`);
  else uncabled(r);
}

interface FirstFrames {
  readonly sent: number;
  /** What the far port counted meanwhile; null when it did not say. */
  readonly arrived: number | null;
  readonly captured: number;
  /** The frames of others that were captured. */
  readonly foreign: number;
}

/**
 * Whether the first frames of a run, if all were sent, left for another device. Where the far port counted
 * just them and none was captured, it is the capture that is dead.
 */
export function leftForOthers(
  test: SelfTest,
  { sent, arrived, captured, foreign }: FirstFrames,
): boolean {
  if (captured > 0) test.crossed = true;
  if (test.crossed) return false;
  if (arrived === null) return foreign > 0;
  return arrived < sent || (foreign > 0 && arrived > sent);
}

const uncabled = (r: TestRun): void => r.headline("no cable between the ports");

/**
 * Ports that lead to other devices are up as well: only the first frames tell. No further ones are
 * sent into somebody's network.
 */
export function missCable(test: SelfTest, r: TestRun, from: PortIndex): void {
  test.loopback = false;
  test.crossed = false;
  const [sender, receiver] = from === 0 ? "AB" : "BA";
  r.check(`nothing sent from port ${sender} reached port ${receiver}`, false, NEEDS_CABLE);
  uncabled(r);
}

/** Other devices need not follow the ports to another speed. */
const leadsElsewhere = ({ crossed, topSpeed }: SelfTest, sp: Speed): boolean =>
  crossed === false && sp !== topSpeed;

/** The mode that is on, in which neither port sees the other across the cable. */
function portMode({ entry }: SelfTest): "Loopback" | "Inline" | null {
  const features = hasHandle(entry.ddHandle) ? capture.featuresGet(entry.ddHandle) : null;
  if (features?.Loopback === 1) return "Loopback";
  return features?.InlineMode === 1 ? "Inline" : null;
}

function noteLinks(r: TestRun, links: LinkReading | null): void {
  r.note(wording("port A"), links?.a ? "up" : "down");
  r.note(wording("port B"), links?.b ? "up" : "down");
}

export async function tLink(test: SelfTest, r: TestRun, sp: Speed): Promise<void> {
  if (leadsElsewhere(test, sp)) return r.skip(NO_LOOPBACK);
  if (sp.kind === "10g") {
    const { ok, why, at } = await ensureSpeed(test, sp);
    if (!r.check(wording("both ports accept the speed"), ok, why)) {
      return r.headline(`the unit stayed at ${at}`);
    }
  } else if (sp.kind === "copper") {
    const taken = await advertise(test, sp);
    if (!r.check(wording("the PHY reports its advertised speeds"), taken !== null)) return;
    r.check(wording("the PHY accepts the advertised speed"), taken === true);
  } else {
    r.note(wording("speed"), sp.label);
  }

  const mbps = sp.kind === "copper" ? sp.lineMbps : undefined;
  const links = await waitLink(test, undefined, mbps);
  noteLinks(r, links);
  const isAtOther = sp.kind === "copper" && areUp(links);
  const up = r.checkOr(
    `both ports link at ${sp.label}`,
    areUp(links, mbps),
    isAtOther ? copperText(links, sp) : test.crossed ? NOT_BACK : NEEDS_CABLE,
  );
  const headline = `both ports up at ${sp.label}`;
  if (sp.kind !== "10g") return r.headline(up ? headline : "the link did not come back");

  const modes = cageModes(test);
  const at = cageText(modes);
  r.note(wording("speed the unit reports"), at);
  const isThere = r.check(wording("the speed reads back as it was set"), isAtSpeed(modes, sp), at);
  r.headline(up && isThere ? headline : `the unit is at ${at}`);
}

/** The ports stay forced until the next step to a speed. */
export async function tLinkForced(test: SelfTest, r: TestRun, sp: CopperSpeed): Promise<void> {
  if (leadsElsewhere(test, sp)) return r.skip(NO_LOOPBACK);
  const { ok, why, at } = await ensureCopperSpeed(test, sp, { autoneg: false });
  r.note(wording("auto-negotiation"), wording("off - both ports forced"));
  if (at) r.note(wording("link"), at);
  r.check(`both ports come up forced at ${sp.label}`, ok, why);
  r.headline(ok ? `forced ${sp.label}` : `no link forced at ${sp.label}`);
}
