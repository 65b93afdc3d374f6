/** Which tests a unit gets: what it says it can do decides, never its model. */

import { has } from "../../core/caps.ts";
import { FPGA_DETECTOR, FPGA_KINDS, FPGA_PCS } from "../../core/shared/bitstreams.ts";
import { CAPABILITY } from "../../core/shared/capability.ts";
import { LacksTests } from "../../core/shared/selftest.ts";
import { wording } from "../../core/shared/wording.ts";
import { describeSets } from "../frames.ts";
import { tBandwidth } from "./bandwidth.ts";
import { tClock } from "./clock.ts";
import { DEFAULT_MINUTES, tEndurance } from "./endurance.ts";
import type { SelfTest } from "./engine.ts";
import { routesFrames } from "./generator.ts";
import { tIdentity } from "./identity.ts";
import { tLink, tLinkForced, tLoopback } from "./links.ts";
import { tMaxFrame } from "./maxframe.ts";
import { tPhyCapture, tPhyTraffic } from "./phy.ts";
import { canPhyGenerate } from "./phygenerator.ts";
import { tXadc } from "./rails.ts";
import { tPcs } from "./receivers.ts";
import type { CopperSpeed, Speed } from "./speed.ts";
import type { TestRun } from "./testrun.ts";
import { tGps } from "./timingboard.ts";
import { tArmedLate, tTraffic } from "./traffic.ts";

/**
 * The id is what a choice of tests, the cable check and the report go by, so renaming one of the
 * ids in `WITHOUT_CABLE` means changing it there too. `run` returns no verdict: that comes from
 * what it records in `r`, or from an error that it throws.
 */
export interface PlannedTest {
  readonly id: string;
  readonly name: string;
  readonly run: (test: SelfTest, r: TestRun) => void | Promise<void>;
}

/** The tests in the order in which they run. */
export function planOf(test: SelfTest): PlannedTest[] {
  const hasTwoPorts = has(test.caps, CAPABILITY.dualPorts);
  return [
    { id: "identity", name: wording("Identity and firmware"), run: tIdentity },
    { id: "loopback", name: wording("Patch cable between port A and port B"), run: tLoopback },
    ...(test.entry.info.tenG ? healthTests(test.entry.info) : []),
    ...test.speeds.flatMap((speed) => speedTests(test, speed)),
    ...(test.canGenerate ? generatorTests(test, hasTwoPorts) : []),
    ...when(canPhyGenerate(test) && hasTwoPorts, {
      id: "phy-capture",
      name: wording("Capture armed three times, both ports sending jumbo"),
      run: tPhyCapture,
    }),
    ...when(!test.canGenerate && !canPhyGenerate(test) && hasTwoPorts, {
      id: "traffic",
      name: wording("Generated traffic"),
      // Sends nothing. It stands in the plan where there are two ports and neither kind of
      // generator, so that the report gives the reason instead of leaving traffic out silently.
      run: (_, r) => r.skip(whyNoGenerator(test.entry.info)),
    }),
    ...when(has(test.caps, CAPABILITY.gps), {
      id: "gps",
      name: wording("Timing board and GPS fix"),
      run: tGps,
    }),
  ];
}

/** Of two kinds of firmware, the other one has it. */
const whyNoGenerator = ({ fpga, fpgaKind }: SelfTest["entry"]["info"]): string =>
  fpgaKind === "capture" && (fpga ?? 0) >= FPGA_KINDS
    ? wording("the capture firmware has no packet generator")
    : wording("this model has no packet generator");

/**
 * All tests, unless some were chosen. The unit may lack a few of these; when it lacks every one, nothing
 * may run in their place.
 */
export function chosenTests(test: SelfTest): PlannedTest[] {
  const { only = [] } = test.options;
  const whole = planOf(test);
  // An empty list counts as no choice at all and yields the whole plan.
  if (only.length === 0) return whole;
  // Filtering the plan, rather than walking `only`, keeps the running order whatever order the ids
  // were given in, and an id given twice still runs once. Ids must match in full: "link" does not
  // select "link@10G".
  const chosen = whole.filter(({ id }) => only.includes(id));
  if (chosen.length === 0) throw new LacksTests(only);
  for (const id of only) {
    // A choice that fits in part goes ahead. With "gps" and "identity" on a unit without a timing
    // board, "identity" runs and "gps" is warned about.
    if (!chosen.some((planned) => planned.id === id)) test.warn(`this unit has no test "${id}"`);
  }
  return chosen;
}

/** They only ask the unit. The last one says that there is nothing to send with. */
const WITHOUT_CABLE = ["identity", "xadc", "clock", "pcs", "gps", "traffic"];

/**
 * The list holds the exceptions, so an id that is not in it counts as needing the cable. That
 * covers the ids with a speed in them, such as "link@1G", and also a new test until it is listed.
 */
export const needsCable = ({ id }: PlannedTest): boolean => !WITHOUT_CABLE.includes(id);

/**
 * Gives a list to spread, so an unmet condition leaves no gap in the plan. The entries are built
 * either way, before the condition is looked at, so building one must not talk to the device; that
 * belongs inside `run`.
 */
const when = (condition: boolean, ...tests: PlannedTest[]): PlannedTest[] =>
  condition ? tests : [];

/** The first bitstream that measures its supply. */
const FPGA_SUPPLY = 381;

function healthTests({ fpga, fpgaKind }: SelfTest["entry"]["info"]): PlannedTest[] {
  // A unit that reports no build counts as build 0. That is below 381, so it gets no supply test.
  const build = fpga ?? 0;
  // The clock is read with the burst detector, which the generator firmware lacks.
  const tellsTime = build >= FPGA_DETECTOR && fpgaKind !== "generator";
  return [
    ...when(build >= FPGA_SUPPLY, {
      id: "xadc",
      name: wording("Supply rails and die temperature"),
      run: tXadc,
    }),
    ...when(tellsTime, { id: "clock", name: wording("Device clock"), run: tClock }),
    ...when(build >= FPGA_PCS, {
      id: "pcs",
      name: wording("Receiver lock and PCS errors"),
      run: tPcs,
    }),
  ];
}

/**
 * The link comes before the traffic at the same speed. For copper at 100 Mb/s with a PHY that can
 * generate, the result is link@100M, link-forced@100M, phy-traffic@100M. At 1000 the forced link
 * drops out, because 1000 < 1000 is false.
 */
function speedTests(test: SelfTest, speed: Speed): PlannedTest[] {
  const { key, label } = speed;
  return [
    { id: `link@${key}`, name: `Link at ${label}`, run: (_, r) => tLink(test, r, speed) },
    ...(speed.kind === "copper" && speed.lineMbps < GIGABIT ? [forcedLink(speed)] : []),
    ...when(canPhyGenerate(test) && speed.kind === "copper", {
      id: `phy-traffic@${key}`,
      name: `Traffic both ways at ${label}`,
      run: (_, r) => tPhyTraffic(test, r, speed),
    }),
    ...when(
      test.canGenerate,
      {
        id: `traffic-ab@${key}`,
        name: `Traffic A to B at ${label}`,
        // Port 0 is A and port 1 is B, so the two entries differ in nothing but the sending side.
        run: (_, r) => tTraffic(test, r, { speed, outPort: 0 }),
      },
      {
        id: `traffic-ba@${key}`,
        name: `Traffic B to A at ${label}`,
        run: (_, r) => tTraffic(test, r, { speed, outPort: 1 }),
      },
    ),
  ];
}

/** It needs the negotiation. */
const GIGABIT = 1000;

const forcedLink = (speed: CopperSpeed): PlannedTest => ({
  id: `link-forced@${speed.key}`,
  name: `Link at ${speed.label}, auto-negotiation off`,
  run: (test, r) => tLinkForced(test, r, speed),
});

/** The one-way rounds at each speed have sent it already. */
const SENT_BEFORE = "standard";

/**
 * The rounds by speed can end on a slower one, for instance 10G and then 1G. That is why the first
 * entry here returns to the top speed, ahead of the frame sets, which are sent at that speed.
 */
function generatorTests(test: SelfTest, hasTwoPorts: boolean): PlannedTest[] {
  // The long run has to be asked for. The minutes go no further than the label: `tEndurance` is
  // handed the unit and the record, not this number.
  const { longRun = false, longRunMinutes = DEFAULT_MINUTES } = test.options;
  const sendsFromBoth = routesFrames(test);
  const sets = describeSets({ kind: "link" }).filter(({ id }) => id !== SENT_BEFORE);
  return [
    {
      id: "top-speed",
      name: wording("Back to the fastest speed"),
      run: (_, r) => tLink(test, r, test.topSpeed),
    },
    { id: "maxframe", name: wording("Largest frame the link carries"), run: tMaxFrame },
    ...sets.map(({ id: setId, name }) => ({
      id: `frames-${setId}`,
      name,
      run: (_: SelfTest, r: TestRun) => tTraffic(test, r, { speed: test.topSpeed, setId }),
    })),
    {
      id: "armed-late",
      name: wording("Capture armed while traffic already flows"),
      run: tArmedLate,
    },
    ...when(hasTwoPorts && sendsFromBoth, {
      id: "bandwidth",
      name: wording("Maximum capture bandwidth, both ports at once"),
      run: tBandwidth,
    }),
    ...when(longRun && sendsFromBoth, {
      id: "endurance",
      name: `Sustained run, ${longRunMinutes} minutes`,
      run: tEndurance,
    }),
  ];
}
