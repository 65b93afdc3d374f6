/** The endpoint that a program runs for the unit, with its watch of the traffic. */

import type { TunnelPortStatus, TunnelStatus } from "../../../core/shared/tunnel.ts";
import * as tunnelend from "../../../core/tunnelend.ts";
import * as capture from "../../../main/capture.ts";
import { failed, GENERATOR_FIRMWARE, refuse, unanswered } from "../../answers.ts";
import { countOf, die, inRange, letter, type Options } from "../../args.ts";
import type { Answer, Call } from "../../command.ts";
import { ending, pause, serving } from "../../ending.ts";
import { hold } from "../../hold.ts";
import { refuseUnread } from "../../strays.ts";
import { pick } from "../../units.ts";

export const NOUN = "tunnel termination (10G family, SW firmware 0.2.5.6, HW firmware 0448/0449)";

const STATUS_MS = 5000;

export async function serve({ opts, say }: Call): Promise<Answer> {
  refuseUnread(opts, "tunnel serve", "a b vlan-a vlan-b seconds");
  const unit = await pick(opts);
  const endpoints = endpointsOf(opts);
  const end = performance.now() + countOf(opts, "seconds", Number.POSITIVE_INFINITY) * 1000;
  const entry = await hold(unit);
  if (entry.info.fpgaKind === "generator") return failed(unit, GENERATOR_FIRMWARE);
  if (entry.info.fpgaKind !== "capture") return refuse(unit, NOUN);
  try {
    for (const { port, ...config } of endpoints) {
      const answer = await tunnelend.configure(entry, port, { enabled: true, ...config });
      if ("ports" in answer) continue;
      die(`port ${letter(port)}: ${answer.error}`);
    }
    serving();
    while (!ending.aborted && performance.now() < end) {
      await pause(Math.min(STATUS_MS, end - performance.now()));
      const status = tunnelend.status(entry);
      // Another program has made one inline link of the ports, or has switched the endpoints off.
      const ended = status?.error ?? status?.ports.find(({ yields }) => yields)?.yields;
      if (ended && !status?.active) die(ended);
      if (status) say(statusText(status), status);
      // A stream that would not start is tried again, but a unit that left comes back as another.
      if (status?.error && !capture.deviceIds().includes(unit.handle)) unanswered(unit);
    }
  } finally {
    await tunnelend.shutdown(entry);
  }
  return { text: [] };
}

function endpointsOf(opts: Options) {
  const given = (["a", "b"] as const).flatMap((name, port) => {
    if (!opts.has(name)) return [];
    const vlan = inRange(opts, `vlan-${name}`, 0, 4094) ?? 0;
    return { port, ip: String(opts.get(name)), vlan };
  });
  if (given.length > 0) return given;
  return die("give an address: --a 10.0.0.5/24 and/or --b 10.0.0.6/24");
}

function statusText({ ports, paused, error }: TunnelStatus): string {
  const lines = ports.flatMap((port, index) => (port.enabled ? portText(port, index) : []));
  const why = (paused ? ` [paused: ${paused}]` : "") + (error ? ` [${error}]` : "");
  return lines.join("\n") + why;
}

function portText(port: TunnelPortStatus, index: number): string {
  const { device } = port;
  const vlan = port.vlanId ? ` vlan ${port.vlanId}` : "";
  const counts = [
    `${device?.announcements ?? port.announcements} announced`,
    `${device?.replies ?? port.replies} ARP replies`,
    `${(port.deviceIcmp ? device : port)?.echoes} pings`,
  ];
  const rules = port.rules.map(
    ({ offset, value }) => `[${offset}]=${value.toString(16).padStart(2, "0")}`,
  );
  const tunnel =
    port.encap === null
      ? "no tunnel yet"
      : `${port.encap} inner ${port.inner} at ${port.offset} (${port.tunnelFrames} frames), ` +
        `pre-filter ${rules.join(" ")}`;
  return `${letter(index)} ${port.ip} ${port.mac}${vlan}: ${counts.join(", ")}, ${tunnel}`;
}
