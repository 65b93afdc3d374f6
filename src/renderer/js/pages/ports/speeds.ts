/** The rates of the two cages: what each runs at, and what was chosen for it. */

import type { Rate } from "../../../../core/shared/modulerate.ts";
import type { Reading } from "../../../../core/shared/reading.ts";
import type { SfpModule } from "../../../../core/shared/unitrecords.ts";
import type { Changes } from "../../changes.ts";
import { t } from "../../i18n.ts";
import { readStored, writeStored } from "../../storage.ts";
import type { PageContext } from "../../types.ts";
import { el, frow, type Option, select, setText } from "../../ui.ts";
import {
  type Choice,
  type PortChoice,
  readChoices,
  reconcile,
  toStore,
  UNKNOWN,
} from "./speedchoice.ts";

const CHOICES: readonly Option[] = [
  ["auto", "Automatic (from SFP module)"],
  ["10g", "10 Gb/s (10GBASE-R)"],
  ["1g", "1 Gb/s (1000BASE-X)"],
];

const RATE_TEXT: Readonly<Record<Rate, string>> = { "10g": "10 Gb/s", "1g": "1 Gb/s" };

export interface SpeedsOptions {
  readonly context: PageContext;
  readonly changes: Changes;
  module(port: number): SfpModule | null;
  /** The user chose a rate, and the unit took it. */
  picked(): void;
}

export function createSpeeds({ context, changes, module, picked }: SpeedsOptions) {
  const id = context.deviceId();
  const ports = ["Port A speed", "Port B speed"].map((label, index) => {
    const current = el("span", { class: "muted" });
    const list = select(CHOICES, "auto", (value) => pick(index, value as Choice));
    return {
      index,
      label,
      row: frow(label, null, [current, list]),
      current,
      list,
      choice: UNKNOWN,
      /** Null until the unit has told: a rate that was guessed would be written to a live link. */
      rate: null as Rate | null,
      up: false,
    };
  });
  type Port = (typeof ports)[number];

  /** The unit's address that the choices belong to. */
  let owner: string | null = null;
  const key = () => `kv.speed.${owner}`;

  function loadChoices(): void {
    const mac = context.device()?.mac ?? null;
    if (mac === owner) return;
    owner = mac;
    const stored = readChoices(mac && readStored(key()));
    for (const port of ports) port.choice = stored[port.index] ?? UNKNOWN;
  }

  function choose(port: Port, choice: PortChoice): void {
    const stored = () => toStore(ports.map((each) => each.choice));
    const before = stored();
    port.choice = choice;
    if (owner && stored() !== before) writeStored(key(), stored());
  }

  async function setRate(port: Port, rate: Rate): Promise<boolean> {
    if ((await kelvane.setSpeed(id, port.index, rate === "1g")) !== true) return false;
    port.rate = rate;
    return true;
  }

  function pick(index: number, choice: Choice): void {
    const port = ports[index] as Port;
    void changes.make(async () => {
      if (choice !== "auto" && !(await setRate(port, choice))) return false;
      loadChoices();
      choose(port, { choice, picked: true, followed: null });
      picked();
      return true;
    });
  }

  function draw(): void {
    for (const { choice, list, current, rate, up } of ports) {
      const shown = choice.choice ?? "auto";
      if (list.value !== shown) list.value = shown; // the user may hold the list open
      const words = [t("Current:"), rate ? RATE_TEXT[rate] : "—", rate && !up && t("(link down)")];
      setText(current, words.filter(Boolean).join(" "));
    }
  }
  draw();

  return {
    rows: ports.map(({ row }) => row),

    take({ speedMode, links }: Reading): void {
      for (const port of ports) {
        if (links) port.up = port.index === 0 ? links.a : links.b;
        const oneGig = speedMode?.[port.index];
        if (oneGig !== undefined && !changes.underWay()) port.rate = oneGig ? "1g" : "10g";
      }
    },

    /** Brings the choices, the cages and what is shown together. */
    settle(): void {
      if (changes.underWay()) return;
      loadChoices();
      for (const port of ports) {
        if (!port.rate) continue;
        const found = reconcile(port.choice, port.rate, module(port.index));
        choose(port, found.port);
        const { set } = found;
        if (set) void changes.make(() => setRate(port, set));
      }
      draw();
    },

    facts: () => ports.map(({ label, rate }) => [t(label), rate ? RATE_TEXT[rate] : "—"] as const),
  };
}
