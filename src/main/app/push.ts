/** What this process tells the window without being asked. */

import type { BridgePushes } from "../../core/shared/bridge.ts";
import type { ShellWindow } from "../../shell/shell.ts";

export type Push = <Name extends keyof BridgePushes>(
  name: Name,
  payload: BridgePushes[Name],
) => void;

export interface Pushes {
  readonly push: Push;
  /** Without a window, pushes go nowhere. */
  to(window: ShellWindow | null): void;
}

export function createPushes(): Pushes {
  let window: ShellWindow | null = null;
  return {
    push: (name, payload) => window?.push(name, payload),
    to(next) {
      window = next;
    },
  };
}
