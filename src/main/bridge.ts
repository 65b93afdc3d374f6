/** The bridge script: puts `kelvane` into the page before the page's own scripts run. */

import {
  BRIDGE,
  type BridgePushes,
  type BridgeRoute,
  type BridgeValues,
} from "../core/shared/bridge.ts";
import { openPort, type Port } from "../shell/page/port.ts";

/** Both are put in front of this script: the name of its way out, and the application's values. */
declare const port: string;
declare const values: BridgeValues;

const PUSHES: Readonly<Record<keyof BridgePushes, true>> = {
  onDevices: true,
  onSample: true,
  onTheme: true,
  onSelfTest: true,
  onPktgenImport: true,
};

type Listener = (payload: unknown) => void;

const line = openPort(port);
if (line) {
  const methods = Object.entries(BRIDGE).map(([name, route]) => [name, method(line, name, route)]);
  const bridge = { ...values, ...Object.fromEntries(methods), ...registrations(line) };
  Object.defineProperty(globalThis, "kelvane", { value: Object.freeze(bridge) });
}

/** Arguments travel as one record under their names, but for a single one that goes by itself. */
function method(line: Port, name: string, { args, bare }: BridgeRoute) {
  return (...given: unknown[]) => {
    const record = Object.fromEntries(args.map((argument, index) => [argument, given[index]]));
    return line.call(name, bare ? given[0] : record);
  };
}

function registrations(line: Port): Record<string, (listener: Listener) => void> {
  const listeners = new Map<string, Listener[]>(Object.keys(PUSHES).map((name) => [name, []]));
  line.onPush((name, payload) => {
    for (const listener of listeners.get(name) ?? []) {
      try {
        listener(payload);
      } catch (error) {
        console.error("[listener failed]", error);
      }
    }
  });
  return Object.fromEntries(
    [...listeners].map(([name, list]) => [name, (listener) => list.push(listener)]),
  );
}
