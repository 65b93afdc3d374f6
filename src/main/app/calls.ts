/** Every call of the page: unpacked by its route, and given to who answers it. */

import { type AppMethod, BRIDGE, type BridgeMethod } from "../../core/shared/bridge.ts";
import { isDiagnostic } from "./args.ts";
import type { AppContext, AppHandlers } from "./context.ts";
import { askHost } from "./hosthandlers.ts";

export function createAnswers(
  context: AppContext,
  handlers: AppHandlers,
): (method: string, payload: unknown) => unknown {
  const diagnostic = isDiagnostic(context.shell.launch);
  return (method, payload) => {
    // Looks at own properties only: a name such as "toString", which plain objects inherit, would
    // otherwise pass as a route.
    if (!Object.hasOwn(BRIDGE, method)) throw new Error(`no such method: ${method}`);
    const route = BRIDGE[method as BridgeMethod];
    const record = payload as Readonly<Record<string, unknown>> | undefined;
    // A bare route takes the whole payload as its one argument. Otherwise the values are put in
    // the order of route.args, and a name that the payload lacks becomes undefined.
    const args = route.bare ? [payload] : route.args.map((name) => record?.[name]);
    if (route.by !== "app") return askHost(context, route, args, diagnostic);
    const handler = handlers[method as AppMethod] as (...args: unknown[]) => unknown;
    return handler(...args);
  };
}
