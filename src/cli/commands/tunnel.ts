import { BOTH, type PortIndex } from "../../core/shared/ports.ts";
import { type ByteRule, MOST_RULES, type TunnelEndpoint } from "../../core/shared/tunnel.ts";
import { LAST_OFFSET } from "../../core/tunnel/classify.ts";
import { cutNotes } from "../../core/tunnel/cut.ts";
import { switchedOff } from "../../core/tunnel/endpoint.ts";
import { NEEDS_SPAN, watchedElsewhere } from "../../core/tunnelend.ts";
import { insist } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { failed, report, told, undone } from "../answers.ts";
import { die, given, hexBytes, inRange, letter, type Options, portOf } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { pick, type UnitDescription } from "../units.ts";
import { NOUN, serve } from "./tunnel/serve.ts";

const USAGE =
  "tunnel: show [--port A|B], endpoint --port A|B <ip>|off [--vlan n], " +
  "cut --port A|B ... | --off, serve --a <ip/prefix> ...";

async function tunnel(call: Call): Promise<Answer> {
  const { opts, words } = call;
  const [word, address] = words;
  const verb = word ?? (opts.has("a") || opts.has("b") ? "serve" : "show");
  if (verb === "serve") return serve(call);
  const unit = await pick(opts);
  const port = portOf(opts, verb !== "show");
  if (verb === "endpoint") return setEndpoint(unit, port, address, opts);
  if (verb === "cut") return setCut(unit, port, opts);
  if (verb !== "show") return die(USAGE);
  return show(unit, opts.has("port") ? [port] : BOTH);
}

const noTunnel = (unit: UnitDescription) => undone(unit, NOUN);

const ADDRESS = /^(\d+)\.(\d+)\.(\d+)\.(\d+)(?:\/\d+)?$/;

/** The unit's endpoint takes no prefix: one that is given is left out. */
function addressOf(text: string): number[] | null {
  const groups = ADDRESS.exec(text)?.slice(1).map(Number);
  return groups?.every((group) => group <= 255) ? groups : null;
}

function setEndpoint(
  unit: UnitDescription,
  port: PortIndex,
  text: string | undefined,
  opts: Options,
): Answer {
  if (!text) return die("give the address (tunnel endpoint --port A 10.0.0.5 [--vlan n]) or off");
  const on = text !== "off";
  const address = on ? addressOf(text) : [0, 0, 0, 0];
  if (!address) return die(`${text} is not an IPv4 address`);
  const vlan = inRange(opts, "vlan", 0, 4094) ?? 0;
  const features = on ? told(unit, "its features", () => capture.featuresGet(unit.handle)) : null;
  if (features?.InlineMode === 1) return failed(unit, NEEDS_SPAN);
  const note = switchedOff[port];
  const runs = () => capture.tunnelEndpointGet(unit.handle, port)?.enabled ?? null;
  if (on) note.remove(unit.mac);
  else if (watchedElsewhere(unit.mac) && insist(runs)) note.leave(unit.mac, {});
  const set = insist(() => capture.tunnelEndpointSet(unit.handle, port, on, address, vlan));
  if (!set) note.remove(unit.mac);
  if (set === null) return noTunnel(unit);
  // One that cannot run the endpoint takes the call all the same.
  return set && (!on || told(unit, "its endpoint", runs) !== false)
    ? show(unit, [port])
    : failed(unit, "the device refused the tunnel endpoint");
}

const RULE = /^(\d+)=([\da-f]{1,2})$/i;
const HEADER_BYTES = 14;

function setCut(unit: UnitDescription, port: PortIndex, opts: Options): Answer {
  const rules = rulesOf(opts);
  const header = opts.has("header") ? hexBytes(opts.get("header")) : null;
  if (header === undefined || (header && header.length !== HEADER_BYTES)) {
    return die("--header takes the 14-byte Ethernet header in hex");
  }
  const off = given(opts, "off");
  const range = `--offset takes 0 to ${LAST_OFFSET} bytes`;
  const offset = off ? 0 : (inRange(opts, "offset", 0, LAST_OFFSET, range) ?? 0);
  const set = capture.tunnelCutSet(unit.handle, port, {
    enabled: !off,
    dropOthers: given(opts, "drop-others"),
    keepArp: given(opts, "keep-arp"),
    innerIsIp: header !== null,
    offset,
    rules,
    header,
  });
  if (set === null) return noTunnel(unit);
  if (!set) return failed(unit, "the device refused the de-tunnelling");
  // A Manager that ends, or starts, would take it for its own.
  cutNotes[port].remove(unit.mac);
  return show(unit, [port]);
}

function rulesOf(opts: Options): ByteRule[] {
  if (!opts.has("rules")) return [];
  const rules = String(opts.get("rules"))
    .split(",")
    .map((item) => {
      const [, offset, value] = RULE.exec(item.trim()) ?? [];
      return { offset: Number(offset), value: Number.parseInt(value ?? "", 16) };
    });
  if (!rules.every(({ offset }) => offset <= LAST_OFFSET)) {
    return die("--rules takes offset=hexbyte pairs, e.g. 12=08,13=00,23=11");
  }
  return rules.length <= MOST_RULES ? rules : die(`--rules takes ${MOST_RULES} rules at most`);
}

interface PortView {
  port: "A" | "B";
  endpoint: TunnelEndpoint | null;
  cut: capture.TunnelCut | null;
}

function show(unit: UnitDescription, ports: readonly PortIndex[]): Answer {
  const views = ports.map((port) => ({
    port: letter(port),
    endpoint: insist(() => capture.tunnelEndpointGet(unit.handle, port)),
    cut: insist(() => capture.tunnelCutGet(unit.handle, port)),
  }));
  if (!views.some(({ endpoint, cut }) => endpoint || cut)) return noTunnel(unit);
  return report(unit, views.flatMap(portLines), { ports: views });
}

function portLines({ port, endpoint, cut }: PortView): string[] {
  return [`Port ${port}:`, ...endpointLines(endpoint), ...cutLines(cut)];
}

function endpointLines(endpoint: TunnelEndpoint | null): string[] {
  if (!endpoint) return ["\tEndpoint : not available"];
  if (!endpoint.enabled) return ["\tEndpoint : off"];
  const counts = [
    `${endpoint.announcements} announced`,
    `${endpoint.requests} ARP requests`,
    `${endpoint.replies} replies`,
    `${endpoint.echoes} pings`,
  ];
  if (endpoint.pending) counts.push("a request pending");
  const vlan = endpoint.vlan ? ` vlan ${endpoint.vlan}` : "";
  return [`\tEndpoint : ${endpoint.ip}${vlan}`, `\t\t${counts.join(", ")}`];
}

function cutLines(cut: capture.TunnelCut | null): string[] {
  if (!cut) return ["\tCut : not available"];
  const what = [`${cut.offset} bytes off the front`];
  if (cut.dropOthers) what.push("others dropped");
  if (cut.keepArp) what.push("ARP kept");
  if (cut.innerIsIp) what.push("inner IP (header prepended)");
  what.push(`${cut.ruleCount} rule(s)`);
  return [
    `\tCut : ${cut.enabled ? what.join(", ") : "off"}`,
    `\t\t${cut.cut} cut, ${cut.dropped} dropped, ${cut.misses} too short`,
  ];
}

export const commands: Commands = { tunnel };

export const changes: Changes = [
  "tunnel endpoint <ip>",
  "tunnel cut|serve",
  "tunnel [serve] --a",
  "tunnel [serve] --b",
];
