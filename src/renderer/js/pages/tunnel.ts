/** The ports as the ends of tunnels: their settings, and what arrives. */

import { FPGA_TUNNEL_CUT } from "../../../core/shared/bitstreams.ts";
import { BOTH, type PerPort } from "../../../core/shared/ports.ts";
import type { TunnelStatus } from "../../../core/shared/tunnel.ts";
import { t } from "../i18n.ts";
import { has, notGenerator, OPT } from "../opts.ts";
import { named } from "../phrases.ts";
import { type Interval, Traffic } from "../traffic.ts";
import { noEndpoints, storedEndpoints, storeEndpoints } from "../tunnelsettings.ts";
import type { Page, PageContext, PageSignal } from "../types.ts";
import {
  card,
  cardTitle,
  el,
  factTable,
  help,
  messageLine,
  row,
  sectionTitle,
  setText,
} from "../ui.ts";
import { createControls } from "./tunnel/controls.ts";
import { portReport, statusRows } from "./tunnel/status.ts";

/**
 * Paints can follow each other closely, as after a setting is answered. Over so short a time the
 * growth gives no fair rate, and it is taken as 0.
 */
const RATE_AFTER_MS = 200;

/**
 * Counts bad frames too: 900 valid and 100 invalid in half a second make 2000.
 */
const perSecond = ({ counts: { valid, invalid }, seconds }: Interval): number =>
  Math.round((valid + invalid) / seconds);

export function createTunnel(context: PageContext): Page {
  const id = context.deviceId();
  const device = context.device();
  const signal: PageSignal = { busy: false, alert: false, good: false };
  // Each port's controls hold the same object as settings[p] and write to it directly, so it has
  // to be filled in place and not replaced.
  const settings = noEndpoints();
  const refusal = messageLine();
  refusal.hidden = true;
  const needsSpan = el("div", {
    class: "warn",
    text: "Tunnel termination needs SPAN mode: enable it on the Ports page first.",
  });
  needsSpan.hidden = true;

  // Kept by the unit's MAC address, both ports together.
  const store = () => storeEndpoints(device?.mac, settings);
  const refusals: (string | null)[] = [];
  const controls = BOTH.map((p) =>
    createControls(p, settings[p], {
      id,
      able: (device?.fpga ?? 0) >= FPGA_TUNNEL_CUT,
      store,
      paint,
      answered(error) {
        // A port whose settings were taken answers null, which clears its own entry and leaves the
        // other port's refusal standing.
        refusals[p] = error && named(t(`PORT ${"AB"[p]}`), t(error));
        const lines = refusals.filter(Boolean);
        refusal.hidden = lines.length === 0;
        refusal.say(lines.join(" · "), "bad");
      },
    }),
  );
  const cards = BOTH.map((p) => {
    const off = messageLine();
    const lines = factTable();
    lines.hidden = true;
    const title = cardTitle("");
    setText(title, `${t(`PORT ${"AB"[p]}`)} — ${t("status")}`);
    return { root: card(title, off, lines), off, lines };
  });
  const root = el(
    "div",
    { class: "page tunnel" },
    el(
      "div",
      { class: "card-head" },
      sectionTitle("Tunnel termination"),
      help(
        "A port that owns an address terminates a tunnel: the switch or router sends it the encapsulated traffic, the port answers for that address, and what arrives is recognised on the first packets. Recognised: VXLAN, ERSPAN type I, II and III, GRE, GRE in Ethernet, IP in IP. De-tunnel then cuts the outer headers so everything downstream works on the inner frames.",
      ),
    ),
    needsSpan,
    refusal,
    row(controls.map((port) => port.root)),
    row(cards.map((port) => port.root)),
  );

  // The status painted last. paint measures growth against it, and onSample compares with it to
  // tell a new status from a repeated one.
  let status: TunnelStatus | null = null;
  let paintedAt = 0;
  const traffic = new Traffic();
  /** Frames that each port counts in a second: behind the unit's stage, those it has cut. */
  let counted: PerPort<number> = [0, 0];

  // Reached from the samples, from start and from a port's controls when a call is answered. A
  // null status paints both ports as off.
  function paint(told: TunnelStatus | null): void {
    const now = performance.now();
    const passed = now - paintedAt;
    signal.busy = told?.ports.some(({ enabled }) => enabled) ?? false;
    for (const p of BOTH) {
      const port = told?.ports[p];
      const isOn = port?.enabled === true;
      controls[p]?.paint(port);
      const shown = cards[p];
      if (!shown) continue;
      shown.off.hidden = isOn;
      const goesOn = port?.hw.armed || port?.device?.enabled;
      // What the port yields to comes first. The general error is told only for a port that is
      // armed or enabled in the unit although it does not run; otherwise it is plainly off.
      const why = port?.yields ?? (goesOn ? told?.error : null);
      shown.off.say(t(why ?? "off"), why ? "warn" : null);
      shown.lines.hidden = !isOn;
      if (!told || !port || !isOn) continue;
      // A port without an earlier status is compared with itself and grows by 0. 500 more frames
      // after 250 ms make 2000 a second, and a counter that began anew gives a negative growth,
      // which is raised to 0.
      const grown = port.tunnelFrames - (status?.ports[p].tunnelFrames ?? port.tunnelFrames);
      const read = passed > RATE_AFTER_MS ? Math.max(0, Math.round((grown * 1000) / passed)) : 0;
      // While the unit cuts the headers, the rate comes from the port's own counters and not from
      // the tunnel frames that were read.
      shown.lines.show(statusRows(port, told, port.hw.cutting ? counted[p] : read));
    }
    // Replaced after the loop, as both ports still need the status before.
    status = told;
    paintedAt = now;
  }

  function allow(span: boolean): void {
    needsSpan.hidden = span;
    for (const port of controls) port.allow(span);
  }

  /** The Ports page switches the endpoints off where the unit goes inline. */
  function takeStored(): void {
    const stored = storedEndpoints(device?.mac);
    if (!stored) return;
    for (const p of BOTH) {
      // Copied into the object that the controls share; show then leaves the fields alone if a
      // call is on its way.
      Object.assign(settings[p], stored[p]);
      controls[p]?.show();
    }
  }

  async function load(): Promise<void> {
    const features = await kelvane.featuresGet(id);
    // No answer leaves the controls as they are.
    if (features) allow(features.InlineMode !== 1);
  }

  /** Another program has joined the ports, which ends what was set here. */
  function switchOff(): void {
    for (const p of BOTH) {
      // Makes repeated inline samples harmless: once the setting is off, the next one finds
      // nothing to do. apply also stores the change.
      if (!settings[p].enabled) continue;
      settings[p].enabled = false;
      controls[p]?.show();
      void controls[p]?.apply();
    }
  }

  async function applyStored(): Promise<void> {
    // One port after the other. The true marks the call as nobody's request, so a port that yields
    // to a script is not claimed back.
    for (const p of BOTH) if (settings[p].enabled) await controls[p]?.apply(true);
  }

  /** The unit knows nothing of the endpoints that were set when the Manager last ran. */
  async function start(): Promise<void> {
    // The painting comes last, so that it shows what the unit made of the stored settings.
    await load();
    await applyStored();
    paint(await kelvane.tunnelGet(id));
  }
  const available = () => has(device, OPT.SFP) && device?.tenG === true && notGenerator(device);
  // Must come before start, which applies what the settings then hold.
  takeStored();
  if (available()) void start();

  return {
    title: "Tunnel",
    root,
    signal,
    available,

    mount() {
      // The stored settings and the mode may both have changed while another page was shown.
      takeStored();
      void load();
    },

    onSample(reading) {
      const { inline, tunnel, selfTest } = reading;
      // Taken before any return below, so the counting sees each reading; without new intervals
      // the last rates stand.
      const intervals = traffic.take(reading);
      if (intervals) counted = [perSecond(intervals[0]), perSecond(intervals[1])];
      if (inline && available()) switchOff();
      // The device host began anew, or ended before the last change reached it.
      if (tunnel === null && available() && settings.some(({ enabled }) => enabled)) {
        // Read again first, so that what is sent is what was stored last.
        takeStored();
        void applyStored();
      }
      // During a self-test neither the mode nor the tunnel status of the reading is taken over.
      if (selfTest) return;
      if (inline !== undefined) allow(!inline);
      // A page that is shown gets the newest reading again, which tells nothing of the rate.
      if (tunnel !== undefined && tunnel !== status) paint(tunnel);
    },

    report: () =>
      BOTH.flatMap((p) => {
        // A port that is not running adds nothing; index 0 is reported as A and 1 as B.
        const port = status?.ports[p];
        return port?.enabled ? portReport(p ? "B" : "A", port, settings[p]) : [];
      }),
  };
}
