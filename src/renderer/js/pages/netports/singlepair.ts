/** The ports of the single-pair board: one speed, one duplex, and who clocks the pair. */

import { BOTH, type PerPort } from "../../../../core/shared/ports.ts";
import type { PortSpeed } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import { facts } from "../../report.ts";
import { putRole, roleOf, T1L_DEFAULTS, T1L_ROLE, T1L_VOLTS, voltsOf } from "./advertise.ts";
import type { ChangeSpeeds, Medium } from "./medium.ts";
import { speCard } from "./specard.ts";
import { singlePairRows } from "./status_t1l.ts";

export function createSinglePairPorts(
  id: number,
  answered: (well: boolean) => void,
  change: ChangeSpeeds,
): Medium {
  let configured: PerPort<PortSpeed> | null = null;
  const cards = BOTH.map((p) =>
    speCard(`PORT ${"AB"[p]}`, {
      async power(on) {
        const taken = (await kelvane.portPower(id, p, on)) === true;
        answered(taken);
        return taken;
      },
      role: (role) => change((ports) => putRole(ports[p], role)),
      volts: (high) =>
        change((ports) => {
          ports[p].Voltage2V4 = high ? 1 : 0;
        }),
    }),
  );

  return {
    cards: cards.map(({ root }) => root),
    defaults: T1L_DEFAULTS,

    show(ports) {
      configured = ports;
      for (const [p, port] of ports.entries()) cards[p]?.show(port);
    },

    /** Either port is set by itself, inline, too. */
    arrange() {},

    async readStatus(draw) {
      const report = await kelvane.cableDiag(id);
      const links = await kelvane.portsLinkStatus(id);
      for (const p of BOTH) {
        const rows = singlePairRows({
          link: links?.rj45?.[p] ?? null,
          diag: report?.ports[p] ?? null,
          configured: configured?.[p] ?? null,
        });
        draw(p, rows, !!report || !!links);
      }
    },

    report: (name, port) =>
      facts(`${name} — ${t("control")}`, [
        [t("Role"), t(T1L_ROLE[roleOf(port)]?.[1] ?? "")],
        [t("Transmit level"), t(T1L_VOLTS[voltsOf(port)]?.[1] ?? "")],
      ]),
  };
}
