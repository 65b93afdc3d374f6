/** Setting the unit's clock by hand: from the computer, an NTP server or its own receiver. */

import type { TimeOptions } from "../../../../core/shared/bridge.ts";
import { messageOf } from "../../../../core/shared/failure.ts";
import { changeLine } from "../../changeline.ts";
import { t } from "../../i18n.ts";
import { named } from "../../phrases.ts";
import { readStored, writeStored } from "../../storage.ts";
import type { PageSignal } from "../../types.ts";
import {
  card,
  cardTitle,
  el,
  frow,
  labelled,
  type Option,
  select,
  setOptions,
  setText,
  subtitle,
  whileDisabled,
} from "../../ui.ts";

/** Which server was asked last, whatever the unit. */
const NTP_KEY = "timing:ntp";

const SOURCES: readonly Option[] = [
  ["system", "System time"],
  ["ntp", "NTP server"],
  ["gps", "GPS"],
];

/**
 * Stands first in the list and is also the choice when the remembered network is gone.
 */
const ANY_INTERFACE: Option = ["", "Any interface"];

/**
 * The form shared by setting one unit and setting them all, so that setTime can serve both
 * buttons. A null answer counts as a failure without a reason.
 */
type SetTime = (
  source: string,
  server: TimeOptions,
) => Promise<{ ok: boolean; error?: string } | null>;

export function createDeviceTime(id: number, signal: PageSignal) {
  const current = el("span", { class: "selectable" }, "—");
  // The callback reads status and ntpRow, which are declared further down, so it may run only once
  // the whole card is built. It also wipes the last result, which belonged to the source chosen
  // before.
  const source = select(SOURCES, "system", () => {
    ntpRow.hidden = source.value !== "ntp";
    status.say("");
  });
  const status = changeLine(signal);
  const host = el("input", {
    type: "text",
    class: "ntp-server",
    placeholder: "pool.ntp.org",
    oninput: remember,
  });
  const bind = select([ANY_INTERFACE], "", remember);
  const ntpRow = frow("NTP server", null, [host, labelled("queried through", bind)]);
  ntpRow.hidden = true;

  // Read from the fields at each call, so a click sends what stands there now. It goes along with
  // every source, not just NTP.
  const server = (): Required<TimeOptions> => ({ host: host.value, bind: bind.value });

  // Both fields are written as one entry under one key, so a change to either stores the pair.
  function remember(): void {
    writeStored(NTP_KEY, JSON.stringify(server()));
  }

  async function setTime(set: SetTime): Promise<void> {
    status.say(t(source.value === "ntp" ? "querying…" : "setting…"));
    // A rejected call is turned into the same shape as a refused one, so the lines below handle
    // both. The error's text is put after "failed" when there is one.
    const answer = await set(source.value, server()).catch((failure) => ({
      ok: false,
      error: messageOf(failure),
    }));
    if (answer?.ok) status.say(t("time set"), "ok");
    else status.failed(answer?.error ? named(t("failed"), t(answer.error)) : "failed");
  }

  const button = (text: string, set: SetTime) => {
    const made = el("button", {
      type: "button",
      text,
      // made is read at the click, when it has long been assigned. The button stays disabled until
      // setTime has settled, so a second click cannot start the same call again.
      onclick: () => void whileDisabled(made, () => setTime(set)),
    });
    return made;
  };

  return {
    root: card(
      cardTitle("DEVICE TIME"),
      subtitle(
        "Set the capture timestamp by hand. A unit following GPS or an external PPS takes its time from those; this is what it counts from when it is not.",
      ),
      frow("Current device time", null, current),
      frow("Set the time from", null, [
        source,
        status,
        button("Set time", (...how) => kelvane.timingSetTime(id, ...how)),
        button("Set all Kelvane time", kelvane.timingSetTimeAll),
      ]),
      ntpRow,
    ),
    showTime: (text: string) => setText(current, text),

    /** The networks come and go, and another unit's page may have asked another server. */
    async refresh(): Promise<void> {
      // The host is filled in before the wait for the networks, so it does not depend on their
      // answer.
      const stored = storedServer();
      host.value = stored.host;
      // A failed query counts as no networks, which leaves "Any interface" as the one choice.
      const networks = await kelvane.netInterfaces().catch(() => []);
      const offered = networks.map(
        ({ name, address }): Option => [address, `${name} — ${address}`],
      );
      // A remembered address that no network has now would match no option. The list then falls
      // back, while the stored entry stays as it is, since nothing is written here; it counts
      // again once the network is back and refresh runs.
      const still = networks.some(({ address }) => address === stored.bind);
      setOptions(bind, [ANY_INTERFACE, ...offered], still ? stored.bind : "");
    },
  };
}

/**
 * Gives two strings whatever was stored. Broken JSON ends in the catch, and so does a stored null,
 * which parses but cannot be taken apart; a missing field becomes an empty text.
 */
function storedServer(): Required<TimeOptions> {
  try {
    const { host, bind } = JSON.parse(readStored(NTP_KEY) ?? "{}");
    return { host: String(host ?? ""), bind: String(bind ?? "") };
  } catch {
    return { host: "", bind: "" };
  }
}
