/** A port's settings as an endpoint. */

import type { PortIndex } from "../../../../core/shared/ports.ts";
import type { CutTunnel, TunnelPortStatus, TunnelStatus } from "../../../../core/shared/tunnel.ts";
import { t } from "../../i18n.ts";
import { AUTO, type EndpointSettings } from "../../tunnelsettings.ts";
import {
  card,
  cardTitle,
  chip,
  el,
  frow,
  help,
  rowFlips,
  select,
  setChip,
  setOptions,
  setText,
  switchInput,
  toggle,
} from "../../ui.ts";
import { pickOptions } from "./picks.ts";

/** How long a reading may still show what was before a change. */
const GRACE_MS = 1500;
const ANSWERED_MS = 300;

export interface PortHooks {
  readonly id: number;
  /** The settings changed: they are to be kept. */
  store(): void;
  /** What the service said; null when it took the settings. */
  answered(refusal: string | null): void;
  paint(status: TunnelStatus): void;
  /** Whether the unit can cut tunnels. */
  readonly able: boolean;
}

export function createControls(p: PortIndex, settings: EndpointSettings, hooks: PortHooks) {
  const endpoint = toggle(null, settings.enabled, (on) => {
    Object.assign(settings, { enabled: on, ip: address.value.trim() });
    void apply();
  });
  const address = textField("10.0.0.5", (ip) => change({ ip }));
  const vlan = textField("auto", (text) => change({ vlan: text }));
  const mac = el("span", { class: "selectable", text: "—" });
  const reason = el("span", { class: "muted" });
  const cut = toggle(null, settings.hw, (hw) => change({ hw }));
  const list = select(pickOptions([], settings.pick), settings.pick, (pick) => change({ pick }));
  const state = chip("off");
  switchInput(cut).disabled = !hooks.able;

  function textField(placeholder: string, onChange: (text: string) => void) {
    const field = el("input", { type: "text", placeholder, spellcheck: false });
    field.addEventListener("change", () => onChange(field.value.trim()));
    return field;
  }

  function change(changed: Partial<EndpointSettings>): void {
    Object.assign(settings, changed);
    if (isOn()) void apply();
    else hooks.store();
    if (!runs) paintCut(undefined, false); // no status tells of a port that was never an endpoint
  }

  let heldUntil = 0;
  let calling: Promise<void> | null = null;
  let queued = false;
  /** The last status has the endpoint running. */
  let runs = false;
  /** It was left off for what a script has set up: the settings stay for the next start. */
  let yields = false;
  let isAsked = false;

  const isOn = () => settings.enabled && !yields;

  /**
   * One call at a time: what changes meanwhile goes out together, as it then stands. `again` has nobody
   * ask for it, as when the window opens.
   */
  function apply(again = false): Promise<void> {
    if (!again) [isAsked, yields] = [true, false];
    hooks.store();
    heldUntil = performance.now() + GRACE_MS;
    if (calling) queued = true;
    calling ??= callAll().finally(() => {
      calling = null;
    });
    return calling;
  }

  async function callAll(): Promise<void> {
    do {
      queued = false;
      await call().catch(() => {});
    } while (queued);
  }

  async function call(): Promise<void> {
    const again = !isAsked;
    isAsked = false;
    const answer = await kelvane.tunnelSet(hooks.id, p, { ...settings, again });
    if (answer && !("ports" in answer)) {
      hooks.answered(answer.error);
      await takeBack(answer.error);
      queued &&= isAsked; // sent again by itself, what is left would take back the reason
    } else {
      hooks.answered(null);
      heldUntil = performance.now() + (queued ? GRACE_MS : ANSWERED_MS);
      if (answer) hooks.paint(answer);
    }
    hooks.store();
  }

  /** Switches off what was refused, in the unit too: it would go on with the settings before. */
  async function takeBack(refusal: string): Promise<void> {
    if (/hardware/i.test(refusal)) {
      settings.hw = false;
      switchInput(cut).checked = false;
      return;
    }
    settings.enabled = false;
    switchInput(endpoint).checked = false;
    if (!runs) return;
    const answer = await kelvane.tunnelSet(hooks.id, p, { enabled: false });
    if (answer && "ports" in answer) hooks.paint(answer);
  }

  function keepCut(lastCut: CutTunnel | null | undefined): void {
    if (!lastCut || JSON.stringify(lastCut) === JSON.stringify(settings.lastCut)) return;
    settings.lastCut = lastCut;
    hooks.store();
  }

  function paintPick(status: TunnelPortStatus | undefined, held: boolean): void {
    const isOpen = document.activeElement === list;
    const follows = status?.enabled && !held && !isOpen;
    const pick = follows ? (status.pick ?? AUTO) : list.value || settings.pick;
    const options = pickOptions(status?.kinds ?? [], pick, status?.hw.armed);
    // New counts would close a list that the user holds open; a new kind has to show.
    const isNew = options.some(([value], place) => list.options[place]?.value !== value);
    if (!isOpen || isNew) setOptions(list, options, pick);
  }

  function paintCut(status: TunnelPortStatus | undefined, held: boolean): void {
    const input = switchInput(cut);
    if (status?.enabled && !held) settings.hw = status.hw.wanted;
    input.checked = settings.hw;
    const isWaiting = status?.enabled && status.hw.wanted && !status.hw.armed;
    const why = !hooks.able
      ? "not available on this device"
      : settings.hw && !status?.enabled
        ? "applied when the endpoint is on"
        : isWaiting
          ? "waiting for the first tunnel packets, which a filter may hide"
          : "";
    setText(reason, t(why));
  }

  return {
    root: card(
      el(
        "div",
        { class: "card-head" },
        cardTitle(`PORT ${"AB"[p]}`),
        help(
          "The port becomes a host with its own address: it announces it and answers ARP and ping, so a switch or router can send it tunnelled traffic. SPAN mode only, and the packet generator is reserved while a port is an endpoint.",
        ),
        el("span", { class: "spacer" }),
        state,
      ),
      frow("Endpoint", null, endpoint),
      frow("IPv4 address", "The address this port answers for.", address),
      frow(
        "VLAN",
        "The VLAN the endpoint announces itself in, on a trunk port. Empty is auto: the VLAN the requests and the tunnel arrive in, untagged until something has arrived. Replies always go back in the VLAN of the request.",
        vlan,
      ),
      frow("MAC address", "The address this port answers with.", mac),
      rowFlips(
        frow(
          "De-tunnel",
          "Cut the outer headers off in the Kelvane itself, and let only this tunnel through. The hardware filters of the Filters page - addresses, ports, VLANs, packet types - then apply to the inner packet, the traffic as it was before it was tunnelled: a filter on an inner address or port selects inside the tunnel, at line rate. The statistics and the capture see the inner packets too. Off, the traffic arrives encapsulated and Wireshark decodes it. A packet that was fragmented on its way is cut too, and its inner frame lacks its end; off, all of it arrives. Recognised: VXLAN, ERSPAN type I, II and III, GRE, GRE in Ethernet, IP in IP. IP in IP and GRE carrying IP hold no Ethernet header: each packet gets a made-up one (to this port’s MAC, from the tunnel sender’s, the inner IP’s ethertype), so the original MACs and VLANs are not in the capture.",
          [reason, cut],
        ),
        cut,
      ),
      frow(
        "Tunnel",
        "Which tunnel the port terminates when several arrive at the same address - two ERSPAN sessions, a VXLAN peer beside them. Choosing one filters the port to it: only its packets pass, with De-tunnel on or off, and a tunnel already seen is applied at once. Auto takes the first one that arrives and keeps it; with De-tunnel off, Auto filters nothing.",
        list,
      ),
    ),
    apply,

    /** Puts the settings into the controls, unless a change is on its way. */
    show(): void {
      if (calling) return;
      switchInput(endpoint).checked = isOn();
      switchInput(cut).checked = settings.hw;
      address.value = settings.ip;
      vlan.value = settings.vlan;
      setOptions(list, pickOptions([], settings.pick), settings.pick);
    },

    /** An endpoint needs a port of its own. */
    allow(span: boolean): void {
      for (const each of [switchInput(endpoint), address, vlan]) each.disabled = !span;
    },

    paint(status: TunnelPortStatus | undefined): void {
      runs = status?.enabled === true;
      const held = queued || performance.now() < heldUntil;
      if (!held) yields = Boolean(status?.yields);
      switchInput(endpoint).checked = isOn();
      keepCut(status?.lastCut);
      setText(mac, status?.mac ?? "—");
      paintPick(status, held);
      paintCut(status, held);
      if (!status?.enabled) setChip(state, "off");
      else if (status.encap) setChip(state, status.encap, "ok");
      else setChip(state, "no tunnel yet", "warn");
    },
  };
}
