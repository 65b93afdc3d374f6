/** The ports of a copper unit: each negotiates with its far end, or all of one link does. */

import { BOTH, type PortIndex } from "../../../../core/shared/ports.ts";
import { t } from "../../i18n.ts";
import { facts } from "../../report.ts";
import { setText } from "../../ui.ts";
import { advCard } from "./advcard.ts";
import { ADVERTISE, AN_ONLY, applyOne, COPPER_DEFAULTS, negotiates } from "./advertise.ts";
import type { LinkMode } from "./linkmode.ts";
import type { ChangeSpeeds, Medium } from "./medium.ts";
import { copperRows, isAdvertising, isEeeCapable } from "./status.ts";

export function createCopperPorts(
  id: number,
  { isInline, eee }: Pick<LinkMode, "isInline" | "eee">,
  change: ChangeSpeeds,
): Medium {
  const portCard = (p: PortIndex) =>
    advCard(t("PORT {p} CONTROL", { p: "AB"[p] }), (key, on) =>
      change((ports) => {
        // This may change more than the clicked key: with everything on, switching off
        // auto-negotiation leaves 100BASE-TX full duplex as the only speed. The copy below must
        // come after it, and is a new object so that the two ports never share one.
        applyOne(ports[p], key, on);
        if (isInline()) ports[1] = { ...ports[0] }; // whose own card is hidden
      }),
    );
  const a = portCard(0);
  const b = portCard(1);
  /** The board's own, and so it stays when the link goes down. */
  const eeeCapable = [false, false];

  return {
    cards: [a.root, b.root],
    defaults: COPPER_DEFAULTS,

    show(ports) {
      a.show(ports[0]);
      b.show(ports[1]);
    },

    arrange(inline) {
      b.root.hidden = inline;
      setText(a.heading, inline ? t("LINK CONTROL") : t("PORT {p} CONTROL", { p: "A" }));
    },

    // The links are asked once for both ports, the EEE state port by port, and each port is drawn
    // as soon as its own answer is in.
    async readStatus(draw) {
      const links = await kelvane.portsLinkStatus(id);
      for (const p of BOTH) {
        const told = await kelvane.portsEeeGet(id, p);
        const valid = told?.Valid === 1 ? told : null;
        // Written only on a valid answer, so the last known capability outlives a link that is
        // down.
        if (valid) eeeCapable[p] = isEeeCapable(valid);
        const capable = eeeCapable[p] === true;
        // Without a valid answer this passes null, which leaves the switch as it stands. Where the
        // port has no EEE switch, nothing is called.
        eee[p]?.show(capable, valid && isAdvertising(valid));
        const rj45 = links?.rj45 ?? null;
        const phy = links?.phy?.[p] ?? null;
        // An EEE answer that is not valid still counts as the unit having answered.
        draw(p, copperRows(p, { rj45, phy, eee: valid, eeeCapable: capable }), !!links || !!told);
      }
    },

    report: (name, port) =>
      facts(
        `${name} — ${t("advertised")}`,
        ADVERTISE.map(
          ([key, label]) =>
            (negotiates(port) || !AN_ONLY.has(key)) && [
              t(label),
              t(port[key] === 1 ? "Yes" : "No"),
            ],
        ),
      ),
  };
}
