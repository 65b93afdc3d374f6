/** The host's network: the addresses to send from, and the units' own connections. */

import { networkInterfaces } from "node:os";
import * as netadapter from "../netadapter.ts";
import type { AppContext, AppHandlers } from "./context.ts";

export function networkHandlers({ devices }: AppContext) {
  return {
    // Gives one entry per external IPv4 address: an adapter with two of them appears twice under
    // the same name, and one with IPv6 alone does not appear.
    netInterfaces: () =>
      Object.entries(networkInterfaces()).flatMap(([name, addresses = []]) =>
        addresses
          .filter(({ family, internal }) => family === "IPv4" && !internal)
          .map(({ address }) => ({ name, address })),
      ),

    async netAdapter(id) {
      // Callers know a unit by its id, adapters are looked up by MAC. An id that is not listed
      // gives null without a lookup.
      const mac = devices.get(id)?.info.mac;
      const found = mac ? await netadapter.adapterOf(mac) : null;
      if (!found) return null;
      const { names: _, ...connection } = found;
      return connection;
    },

    async netAdapterRename(id, name) {
      const mac = devices.get(id)?.info.mac;
      // Answered in the shape of a rename result, so the caller has one kind of answer to handle.
      if (!mac) return { ok: false, code: "notfound", error: "" };
      const result = await netadapter.rename(mac, name);
      const reason = result.error && ` (${result.error})`;
      // Quoting the name escapes line breaks in it, so the entry stays on one line of the log.
      const change = `${mac} -> ${JSON.stringify(name)}`;
      console.log(`[connection rename ${change}: ${result.code}${reason}]`);
      return result;
    },
  } satisfies Partial<AppHandlers>;
}
