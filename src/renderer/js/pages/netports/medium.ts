/** In what the copper and the single-pair ports differ on their page. */

import type { PerPort, PortIndex } from "../../../../core/shared/ports.ts";
import type { PortSpeed } from "../../../../core/shared/unitrecords.ts";
import type { FactsBlock } from "../../report.ts";
import type { FactLine } from "../../ui.ts";

export interface Medium {
  readonly cards: readonly HTMLElement[];
  readonly defaults: Partial<PortSpeed>;
  show(ports: PerPort<PortSpeed>): void;
  arrange(inline: boolean): void;
  readStatus(draw: DrawStatus): Promise<void>;
  /** What the port of that name is set to. */
  report(name: string, port: PortSpeed): FactsBlock;
}

/** `answered` is false where the unit told nothing at all. */
export type DrawStatus = (p: PortIndex, rows: readonly FactLine[], answered: boolean) => void;

/** Changes what the ports offer. */
export type ChangeSpeeds = (edit: (ports: PerPort<PortSpeed>) => void) => Promise<void>;
