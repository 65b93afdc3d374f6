/** The settings of a run: who sends the frames, how many, and through which ports. */

import type { MonitorRequest } from "../../../core/shared/stability.ts";
import { t } from "../i18n.ts";
import { has, OPT } from "../opts.ts";
import { withAside } from "../phrases.ts";
import type { DeviceRecord, PageContext } from "../types.ts";
import { frow, type Option, select, setOptions, switchLine, unitKey } from "../ui.ts";

/** The first bitstream with the generator's table and the memory capture that a run needs. */
const BENCH_FPGA = 422;

export const canBench = (unit: DeviceRecord): boolean =>
  has(unit, OPT.SFP) && (unit.fpga ?? 0) >= BENCH_FPGA;

const NO_GENERATOR = "";
const RATES: readonly Option[] = [
  [100, "100 frames/s"],
  [1000, "1,000 frames/s"],
  [10000, "10,000 frames/s"],
];
const PORTS: readonly Option[] = [
  ["both", "Both ports"],
  ["a", "Port A"],
  ["b", "Port B"],
];

/** No unit has it: the device host then says that the generator is gone. */
const AWAY = -1;

const ignore = () => {};

export function createRequest(context: PageContext) {
  const generator = select([], null, ignore);
  const rate = select(RATES, 1000, ignore);
  const ports = select(PORTS, "both", ignore);
  const hold = switchLine(
    "Hold the GPS takeover off",
    "In NTP mode a GPS PPS takes the timestamps over. Held off, NTP mode keeps them, and the GPS PPS phase below says how far they are from the GPS - the step a switch would make.",
    false,
  );

  const eligible = () => context.devices().filter(canBench);

  /** The units that are listed now; a chosen one stays while it is away. */
  function offer(chosen: string): void {
    const options: Option[] = [
      [NO_GENERATOR, "None - traffic from elsewhere"],
      ...eligible().map((unit): Option => [unitKey(unit), labelOf(unit, context.deviceId())]),
    ];
    const shown = [...generator.options].find(({ value }) => value === chosen);
    if (shown && !options.some(([key]) => key === chosen)) options.push([chosen, shown.text]);
    setOptions(generator, options, chosen);
  }

  return {
    rows: [
      frow(
        "Generator",
        "The unit that sends the frames. It is driven from here: one 256-byte frame per port at the rate below. None: the traffic comes from elsewhere and only its spacing is measured.",
        generator,
      ),
      frow("Rate", "Frames per second on each port.", rate),
      frow("Ports", "Which of the generator’s ports send.", ports),
      hold.row,
    ],

    /** Where no unit is chosen, the likely one is. */
    chooseGenerator(): void {
      const others = eligible().filter(({ id }) => id !== context.deviceId());
      const likely = others.find(({ fpgaKind }) => fpgaKind === "generator") ?? others[0];
      offer(generator.value || (likely ? unitKey(likely) : NO_GENERATOR));
    },

    followUnits: () => offer(generator.value),

    read: (): MonitorRequest => ({
      genId:
        generator.value === NO_GENERATOR
          ? null
          : (eligible().find((unit) => unitKey(unit) === generator.value)?.id ?? AWAY),
      rate: Number(rate.value),
      ports: ports.value as MonitorRequest["ports"],
      holdTakeover: hold.input.checked,
      capture: true,
    }),
  };
}

function labelOf({ id, alias, name, mac }: DeviceRecord, own: number): string {
  const label = `${alias || name} ${mac}`;
  return id === own ? withAside(label, t("this unit")) : label;
}
