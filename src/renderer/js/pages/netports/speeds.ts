/** What both ports offer, as the unit has it: read, changed and written together. */

import type { PerPort } from "../../../../core/shared/ports.ts";
import type { PortSpeed } from "../../../../core/shared/unitrecords.ts";
import type { ChangeLine } from "../../changeline.ts";
import { t } from "../../i18n.ts";

const UNHEARD = "The device did not answer.";

export interface SpeedsView {
  readonly line: ChangeLine;
  show(ports: PerPort<PortSpeed>): void;
  /** The unit took a change, which it does not keep yet. */
  written(): void;
}

export function createSpeeds(id: number, { line, show, written }: SpeedsView) {
  /** As the unit last told them. */
  let cur: PerPort<PortSpeed> | null = null;
  let busy = false;
  /** The line says that the unit did not tell them, which holds until it does. */
  let untold = false;

  async function read(): Promise<void> {
    const told = await kelvane.portsSpeedGet(id);
    if (told) cur = told;
    if (!told) line.say(t(UNHEARD));
    else if (untold) line.say("");
    untold = !told;
    if (cur) show(cur);
  }

  async function write(edit: (ports: PerPort<PortSpeed>) => void): Promise<void> {
    const ports = await kelvane.portsSpeedGet(id); // another program may have changed them
    if (!ports) return line.failed(UNHEARD);
    edit(ports);
    const taken = (await kelvane.portsSpeedSet(id, ports)) === true;
    line.answered(taken);
    if (taken) written();
  }

  return {
    current: () => cur,
    read,

    /** One at a time: what is clicked meanwhile goes back to where it was. */
    async change(edit: (ports: PerPort<PortSpeed>) => void): Promise<void> {
      if (!cur) return;
      if (busy) {
        show(cur);
        return;
      }
      busy = true;
      untold = false;
      line.say(t("Applying…"));
      try {
        await write(edit);
        await read(); // the PHY takes no combination that it cannot do
      } finally {
        busy = false;
      }
    },
  };
}
