/** Sets the time of all units at once. */

import type { AppContext, AppHandlers } from "./context.ts";

export function clockHandlers({ host, devices }: AppContext) {
  return {
    async timingSetTimeAll(source, opts) {
      // One failure makes ok false for good, while the last error text wins. A null answer fails
      // without a text, and with no unit to set the result stays ok.
      const summary = { ok: true, error: "" };
      const withClock = [...devices.values()].filter(({ info }) => info.gps);
      for (const { info } of withClock) {
        const answer = await host.capCall(info.id, "timingSet", [source, opts]);
        if (!answer?.ok) summary.ok = false;
        if (answer?.error) summary.error = answer.error;
      }
      return summary;
    },
  } satisfies Partial<AppHandlers>;
}
