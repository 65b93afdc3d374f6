/** What the unit is, and whether its versions are what the Manager needs. */

import { updateLeft } from "../fwflash.ts";
import { t } from "../i18n.ts";
import { listed, withAside } from "../phrases.ts";
import { facts } from "../report.ts";
import { shortfalls } from "../requires.ts";
import { createSelfTest } from "../selftest.ts";
import type { Page, PageContext } from "../types.ts";
import { card, cardTitle, el, setText } from "../ui.ts";
import { createControl } from "./device/control.ts";
import { identityFacts } from "./device/identity.ts";
import { createInformation } from "./device/information.ts";
import { createNetworkConnection } from "./device/netconn.ts";
import { followUpdates, forgetUpdate, type Update, updateOf } from "./device/updates.ts";

/** The self test is run with `kelvane-cmd`. Its panel is hidden here, so the window starts none. */
const SHOW_SELFTEST: boolean = false;

export function createDevice(context: PageContext): Page {
  const connection = createNetworkConnection(context);
  const information = createInformation(context, connection.tr);
  const behind = el("div", { class: "behind" });
  const required = card(cardTitle("Update required"), behind);
  required.hidden = true;
  const selfTest = createSelfTest(context);
  const { signal } = selfTest;
  const control = createControl(context, signal);
  let told: Update | null = null;
  let toldLeft: string | null = null;

  const draw = () => {
    const device = context.device();
    if (!device) return;
    const found = shortfalls(device);
    required.hidden = found.length === 0;
    const list = found.map(({ what, have, want }) =>
      withAside(`${t(what)} ${t(have)}`, t("needs {want}", { want: t(want) })),
    );
    setText(
      behind,
      t(
        "This unit is behind what this Manager reads: {list}. Every other page is hidden rather than shown reading a register the device answers differently. Update below and the rest of the Manager comes back.",
        { list: listed(...list) },
      ),
    );
    information.draw(device);
    control.draw();
  };

  return {
    title: "Device",
    root: el(
      "div",
      { class: "page" },
      required,
      information.root,
      control.root,
      SHOW_SELFTEST && selfTest.root,
    ),
    mount() {
      followUpdates(draw);
      draw();
      void information.findShipped().then(draw);
      void connection.refresh();
    },
    unmount() {
      followUpdates(null);
      const device = context.device();
      if (device) forgetUpdate(device);
    },
    signal,
    onSelfTest: selfTest.follow,
    onSample() {
      const device = context.device();
      const update = device && updateOf(device);
      if (update && update !== told && !update.running && update.look !== "ok") {
        signal.alert = true;
        signal.alertWhy = update.words;
      }
      told = update;
      const left = device && updateLeft(device);
      if (left && left !== toldLeft) {
        signal.alert = true;
        signal.alertWhy = left;
      }
      toldLeft = left;
      draw();
    },
    report() {
      const device = context.device();
      if (!device) return null;
      const name = connection.name();
      return [
        facts(t("Device information"), [
          ...identityFacts(device),
          ...(name ? [[t("Network interface"), name] as const] : []),
        ]),
        ...selfTest.report(),
      ];
    },
  };
}
