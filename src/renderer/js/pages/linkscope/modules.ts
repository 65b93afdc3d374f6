/** What a port's module tells of itself: how much light it gets, and whether there is an eye to see. */

import type { SfpModule } from "../../../../core/shared/unitrecords.ts";
import { unb64 } from "../../base64.ts";
import { FPGA, fpgaOf, type Scope, type ScopePort } from "./state.ts";

const PCS_ERRORS = 0x0162;
/** Every so many polls the modules are looked at again. */
const IDENTITY_EVERY = 5;

/** Places in a module's identity. */
const CONNECTOR = 2;
const ETHERNET = 6;
const EXTENDED = 36;

const RJ45 = 0x22;
const IS_1000BASE_T = 0x08;
const TENGBASE_T: readonly (number | undefined)[] = [0x16, 0x1c];

/** With a PHY of its own, the eye is that of the way to it, and says nothing of the cable. */
export function isCopper(module: Pick<SfpModule, "present" | "raw"> | null): boolean {
  const bytes = module?.present ? unb64(module.raw) : null;
  if (!bytes) return false;
  return (
    bytes[CONNECTOR] === RJ45 ||
    ((bytes[ETHERNET] ?? 0) & IS_1000BASE_T) !== 0 ||
    TENGBASE_T.includes(bytes[EXTENDED])
  );
}

/** Asks the modules, and the unit for its receive errors. `onPower` follows each port's answer. */
export function createModulePoll(scope: Scope, onPower: (port: ScopePort) => void) {
  const { id } = scope;
  let polls = 0;

  async function readIdentities(): Promise<void> {
    for (const port of scope.ports) {
      port.copper = isCopper(await kelvane.sfpModule(id, port.index));
      scope.view.refresh(port);
    }
  }

  return async (): Promise<void> => {
    if (polls++ % IDENTITY_EVERY === 0) await readIdentities();
    if (fpgaOf(scope) >= FPGA.PCS_ERRORS) {
      const counts = await kelvane.fpgaPeek(id, PCS_ERRORS, 4);
      for (const port of counts ? scope.ports : []) {
        const [low = 0, high = 0] = counts?.slice(2 * port.index) ?? [];
        port.pcsErr = low + 256 * high;
      }
    }
    for (const port of scope.ports) {
      port.rxNow = (await kelvane.sfpDom(id, port.index))?.rxdBm ?? null;
      onPower(port);
    }
  };
}
