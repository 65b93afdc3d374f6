/** How a port's endpoint goes, line by line, and the same for the report. */

import {
  type ByteRule,
  pickedEncap,
  type TunnelPortStatus,
  type TunnelStatus,
} from "../../../../core/shared/tunnel.ts";
import { t } from "../../i18n.ts";
import { listed, named, withAside } from "../../phrases.ts";
import { facts, type ReportBlock, table } from "../../report/blocks.ts";
import type { EndpointSettings } from "../../tunnelsettings.ts";
import type { FactLine } from "../../ui/facttable.ts";

type Piece = string | number | false | null | undefined;

/** The words are translated one by one; what is false is left out. */
const words = (...pieces: Piece[]): string =>
  pieces
    .filter((piece) => typeof piece === "number" || typeof piece === "string")
    .map((piece) => (typeof piece === "string" ? t(piece) : piece.toLocaleString()))
    .join(" ");

const withMore = (text: string, more: string | false): string =>
  more === false ? text : withAside(text, more);

function lastSeen(at: number | null): string {
  const age = at === null ? "—" : `${Math.max(0, Math.round((Date.now() - at) / 1000))} s`;
  return t("last {age} ago", { age });
}

const perSecond = (rate: number): string | false => rate > 0 && `(${rate.toLocaleString()}/s)`;

const rulesText = (rules: readonly ByteRule[]): string =>
  rules.map(({ offset, value }) => `[${offset}]=${value.toString(16).padStart(2, "0")}`).join(" ");

/** Each holder of the unit's stream has a text of its own. */
const reasons = (paused: string): string => listed(...paused.split(", ").map((why) => t(why)));

/** `rate` is that of the tunnel packets read or cut, each second. */
export function statusRows(
  port: TunnelPortStatus,
  { paused, error }: Pick<TunnelStatus, "paused" | "error">,
  rate: number,
): FactLine[] {
  const { hw } = port;
  return [
    ...addressRows(port),
    ["ARP", arpText(port)],
    ["Ping", words(port.deviceIcmp ? port.device?.echoes : port.echoes, "answered")],
    ["VLAN", vlanText(port)],
    ["Tunnel", port.encap ?? "none detected yet", port.encap === null ? "muted" : "ok"],
    ...(port.kinds.length > 1 ? [["Tunnels seen", kindsText(port)] as const] : []),
    ...(port.encap === null ? [] : tunnelRows(port, rate)),
    ...(hw.armed ? [] : [["Other packets", words(port.otherFrames)] as const]),
    ["Filter", filterText(port)],
    ["De-tunnel", cutText(port)],
    ...(paused ? [["Watch", named(t("paused"), reasons(paused)), "warn"] as const] : []),
    ...(error ? [["Error", error, "bad"] as const] : []),
  ];
}

/** The unit answers for one address: a script may have set its own since. */
function addressRows({ device, ip }: TunnelPortStatus): FactLine[] {
  const set = ip.split("/")[0]?.split(".").map(Number).join(".");
  if (!device?.enabled || device.ip === set) return [];
  const text = t("{ip}, from another program: Endpoint off and on takes the port back", {
    ip: device.ip,
  });
  return [["IPv4 address", text, "warn"]];
}

function arpText({
  device,
  replies,
  announcements,
  lastAnnounce,
  lastRequester,
}: TunnelPortStatus) {
  if (device) {
    const sent = [device.replies, "replies", "·", device.announcements, "announcements"];
    return words(...sent, "·", device.requests, "requests seen");
  }
  return words(
    ...[replies, "replies", "·", announcements, "announcements"],
    ...(lastAnnounce === null ? [] : ["·", lastSeen(lastAnnounce)]),
    ...(lastRequester === null ? [] : ["·", "last to", lastRequester]),
  );
}

function vlanText({ vlanAuto, vlanId, learnedVid }: TunnelPortStatus): string {
  if (!vlanAuto) return String(vlanId);
  return learnedVid
    ? t("auto - {v}", { v: learnedVid })
    : t("auto - untagged until a VLAN is seen");
}

const kindsText = ({ kinds, encap, offset, hw }: TunnelPortStatus): string =>
  kinds
    .map((kind) => {
      const isCut = hw.cutting && kind.encap === encap && kind.offset === offset;
      return withMore(words(kind.encap, kind.frames), isCut && t("de-tunnelled"));
    })
    .join(" · ");

function tunnelRows(port: TunnelPortStatus, rate: number): FactLine[] {
  const { encap, sources, lastSource, sessionId, inner, offset, vlan, rules, hw } = port;
  const more = sources > 1 && `+${sources - 1} ${t("more")}`;
  const tags = vlan > 0 && `${vlan} ${t("outer VLAN")}`;
  const place = words(inner === "ip" ? "IP" : "Ethernet", "at offset", `${offset}`);
  const packets = hw.cutting
    ? words(hw.cut, perSecond(rate), "de-tunnelled")
    : words(
        ...[port.tunnelFrames, perSecond(rate), "·", port.bytes, "bytes"],
        ...["·", lastSeen(port.lastTunnel)],
      );
  return [
    ["Source", lastSource === null ? "—" : withMore(lastSource, more)],
    ...(sessionId === null
      ? []
      : [[encap?.startsWith("VXLAN") ? "VNI" : "Session", String(sessionId)] as const]),
    ["Packets", packets],
    ["Inner frame", withMore(place, tags)],
    ["Pre-filter", rulesText(rules) || "—"],
  ];
}

function filterText({ hw, pick }: TunnelPortStatus): string {
  if (hw.armed) {
    const dropped = t("at least {n} dropped", { n: hw.dropped.toLocaleString() });
    return words("only this tunnel passes", "·", dropped);
  }
  return pick === null
    ? t("off: every packet passes (choose a tunnel to filter)")
    : t("armed as soon as the chosen tunnel arrives");
}

function cutText({ hw }: TunnelPortStatus): string {
  if (hw.cutting) {
    return words("on", ...(hw.misses > 0 ? ["·", hw.misses, "too short to cut"] : []));
  }
  if (hw.wanted) return t("armed as soon as a tunnel is detected");
  return t(hw.able ? "off: the traffic arrives encapsulated" : "not available on this device");
}

export function portReport(
  letter: string,
  port: TunnelPortStatus,
  { ip }: EndpointSettings,
): (ReportBlock | null)[] {
  const { hw, offset, kinds, pick } = port;
  const name = t(`Port ${letter}`);
  const chosen = pick === null ? t("auto - the first one seen") : pickedEncap(pick);
  return [
    facts(`${name} — ${t("endpoint")}`, [
      [t("IPv4 address"), ip || "—"],
      [t("MAC address"), port.mac || "—"],
      [t("VLAN"), vlanText(port)],
      [t("Tunnel"), port.encap ?? t("none detected yet")],
      [t("Chosen"), chosen],
      [t("Inner frames start at"), offset === null ? "—" : `${offset} B`],
      [t("Session / VNI"), port.sessionId ?? "—"],
      [t("Tunnel frames"), words(port.tunnelFrames)],
      [t("Other frames"), words(port.otherFrames)],
      [t("Filter"), t(hw.armed ? "only this tunnel passes" : "off")],
      [t("De-tunnelling"), t(hw.cutting ? "armed in the device" : "off")],
      hw.armed && [t("Cut"), words(hw.cut)],
      hw.armed && [t("Dropped"), t("at least {n}", { n: hw.dropped.toLocaleString() })],
    ]),
    kinds.length > 0
      ? table(
          `${name} — ${t("tunnels seen")}`,
          [t("Encapsulation"), t("Inner frames start at"), t("Frames")],
          kinds.map((kind) => [kind.encap, `${kind.offset} B`, words(kind.frames)]),
        )
      : null,
  ];
}
