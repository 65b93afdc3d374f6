/** The generator inside the copper PHYs. It keeps no counts: the other port counts what arrives. */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import type { PhyGeneratorConfig, PortStatistics } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import { keptWithUnit } from "../../keptwithunit.ts";
import { has, OPT } from "../../opts.ts";
import type { Page, PageContext } from "../../types.ts";
import { frow, select, switchLine } from "../../ui.ts";
import { generatorsPage } from "./generators.ts";
import { chosen, countLine, type PortGenerator, type Run } from "./port.ts";

const LENGTHS = [
  [64, "64 bytes"],
  [125, "125 bytes"],
  [1518, "1518 bytes"],
  [10000, "10000 bytes (jumbo)"],
] as const;
const DURATION = [
  [1, "Continuous"],
  [0, "30 000 000 frames then stop"],
] as const;
const RATE = [
  [0, "Line rate (96 ns gap)"],
  [1, "Low rate (8192 ns gap)"],
] as const;

/** What a port's card leaves to the one that follows it in another language. */
interface Known extends Run {
  /** The settings, once one of them was changed. */
  config: PhyGeneratorConfig | null;
  /** What the port had counted when either generator was last started. */
  base: PortStatistics | null;
  /** What it has counted by now. */
  counts: PortStatistics | null;
}

const nothing = { running: null, isOurs: false, config: null, base: null, counts: null };
const knownOf = keptWithUnit((): PerPort<Known> => [{ ...nothing }, { ...nothing }]);

interface CopperPort extends PortGenerator {
  count(now: PortStatistics): void;
  /** The counts begin anew with what the port has by then. */
  forget(): void;
}

export function copperGenerators(context: PageContext): Page {
  const id = context.deviceId();

  async function count(): Promise<void> {
    const told = await kelvane.statsV1(id);
    for (const [p, port] of ports.entries()) {
      const now = told?.ports[p];
      if (now) port.count(now);
    }
  }

  /** What is sent at once is counted, too: the counts begin anew before the run. */
  async function start(p: PortIndex, config: PhyGeneratorConfig): Promise<boolean | null> {
    for (const port of ports) port.forget();
    await count();
    return kelvane.phyGenStart(id, p, config);
  }

  const [a, b] = knownOf(context);
  const ports: PerPort<CopperPort> = [copperPort(0, a, start), copperPort(1, b, start)];
  return generatorsPage(context, {
    words:
      "The PHY builds the frames itself and sends them on the wire to the link partner, with a pseudo-random payload: port A sends from ff:ff:ff:ff:ff:f1 to ff:ff:ff:ff:ff:f0, port B the other way round. The tap does not capture its own generated traffic. Do not run the generator on a production network.",
    ports,
    count,
    available: (device) =>
      [OPT.PHY_VSC8502, OPT.PHY_VSC8641, OPT.CABLE_DIAG].some((bit) => has(device, bit)),
  });
}

function copperPort(
  p: PortIndex,
  known: Known,
  start: (p: PortIndex, config: PhyGeneratorConfig) => Promise<boolean | null>,
): CopperPort {
  const { config } = known;
  const keep = () => {
    known.config = configOf();
  };
  const length = select(LENGTHS, config?.LengthBytes ?? 1518, keep);
  const duration = select(DURATION, config?.Continuous ?? 1, keep);
  const rate = select(RATE, config?.LowRate ?? 0, keep);
  const badFcs = switchLine(
    "Generate bad FCS",
    "Every frame goes out with a wrong checksum, so the far end and the tap both count it as an error.",
    config?.BadFcs === 1,
    keep,
  );
  const received = countLine(
    "Received frames",
    "Counted by the capture engine on this port since the last start, not by the PHY: the tap counts every frame that arrives, and the generator on the other port is what you are looking at.",
  );
  const errors = countLine("Received CRC errors");

  function showCounts(): void {
    const { base, counts } = known;
    if (!base || !counts) return;
    received.show(counts.totalValid - base.totalValid);
    const bad = counts.crcError - base.crcError;
    errors.show(bad, bad > 0);
  }
  showCounts();

  /** Each port sends to the other one's address. */
  const configOf = (): PhyGeneratorConfig => ({
    Continuous: Number(duration.value),
    LengthBytes: Number(length.value),
    DestinationNibble: p,
    SourceNibble: 1 - p,
    RandomPayload: 1,
    PayloadPattern: 0,
    LowRate: Number(rate.value),
    BadFcs: badFcs.input.checked ? 1 : 0,
  });

  return {
    run: known,
    rows: [
      frow(
        "Frame length",
        "The PHY implements four sizes and snaps anything else to one of them.",
        length,
      ),
      frow(
        "Duration",
        "Continuous runs until you stop it; the other setting sends 30 000 000 frames and stops on its own.",
        duration,
      ),
      frow(
        "Rate",
        "The inter-frame gap the PHY leaves. 96 ns is line rate; the low rate leaves 8192 ns, which is useful when you want traffic without filling the link.",
        rate,
      ),
      badFcs.row,
      received.row,
      errors.row,
    ],
    settings: [length, duration, rate, badFcs.input],
    start: () => start(p, configOf()),

    forget() {
      known.base = null;
    },

    count(now) {
      const { base } = known;
      const wasReset = base && (now.totalValid < base.totalValid || now.crcError < base.crcError);
      if (!base || wasReset) known.base = now;
      known.counts = now;
      showCounts();
    },

    report: () => [
      [t("Frame length"), chosen(length)],
      [t("Duration"), chosen(duration)],
      [t("Rate"), chosen(rate)],
      [
        t("Generate bad FCS"),
        badFcs.input.indeterminate ? "—" : t(badFcs.input.checked ? "Yes" : "No"),
      ],
      [t("Received frames"), received.text()],
      [t("Received CRC errors"), errors.text()],
    ],
  };
}
