/** What holds for every run: the second it starts on, and the port it leaves by. */

import { wasRefused } from "../../../main/capture/refusals.ts";
import * as capture from "../../../main/capture.ts";
import * as device from "../../../main/device/index.ts";
import { failed, report, undone } from "../../answers.ts";
import { die, inRange, numberOf } from "../../args.ts";
import { refuseUnread } from "../../strays.ts";
import type { Verb } from "./verb.ts";

const LONGEST_LEAD_NS = 0x7fff_ffff;

export const pps: Verb = ({ opts, words: [word] }) => {
  refuseUnread(opts, "pktgen pps", "lead");
  if (word !== undefined && word !== "on" && word !== "off") return die("pps takes on or off");
  const lead = inRange(opts, "lead", -LONGEST_LEAD_NS, LONGEST_LEAD_NS);
  return ({ unit }) => {
    const ask = () => capture.pktgenPps(unit.handle);
    const before = ask();
    if (!before) return undone(unit, "PPS-aligned generator (HW firmware 0488)");
    const enabled = word === undefined ? before.enabled : word === "on";
    const leadNs = lead ?? before.leadNs;
    const changes = word !== undefined || lead !== undefined;
    if (changes && !capture.pktgenPpsSet(unit.handle, enabled, leadNs)) {
      return failed(unit, "the device refused the PPS alignment");
    }
    const now = ask() ?? { ...before, enabled, leadNs };
    const facts = [
      now.enabled ? "on" : "off",
      `lead ${now.leadNs} ns`,
      now.aligned ? "aligned on the second" : "not aligned yet",
      `${now.taken} seconds taken`,
      `${now.missed} missed (both wrap at 256)`,
    ];
    return report(unit, [`PPS-aligned runs : ${facts.join(", ")}`], { pps: now });
  };
};

const ROUTES = new Map([
  ["a", 1],
  ["b", 2],
  ["perframe", 4],
]);
const ROUTE_WORDS = new Map([
  [1, "port A"],
  [2, "port B"],
  [4, "each frame's own port"],
]);

export const route: Verb = ({ opts, words: [word] }) => {
  refuseUnread(opts, "pktgen route", "");
  const wanted =
    word === undefined
      ? undefined
      : (ROUTES.get(word.toLowerCase()) ??
        numberOf(word) ??
        die("the route is A, B, perframe or the mask itself"));
  return ({ unit, device: generator }) => {
    // The unit knows three bits, and the device layer lets no others through.
    if (wanted !== undefined && (wanted > 7 || !device.pktgenRoute(generator, wanted))) {
      return failed(unit, "the device refused the route");
    }
    const now = capture.pktgenRouteGet(unit.handle);
    if (wasRefused()) return failed(unit, "the device did not answer for its route");
    const to = ROUTE_WORDS.get(now) ?? "?";
    return report(unit, [`Generator route : ${to} (${now})`], { route: now, to });
  };
};
