/** The TRAFFIC SHAPING card: how the load changes while the list is sent, and what comes out. */

import { isPause } from "../../../../core/shared/pacing.ts";
import { createGenPlan } from "../../genplan.ts";
import { t } from "../../i18n.ts";
import { fixed } from "../../locale.ts";
import { notGenerator } from "../../opts.ts";
import { readStored, writeStored } from "../../storage.ts";
import { cardTitle, el, foldableCard, help, setText } from "../../ui.ts";
import { outgoing, planPort, runLength } from "./outgoing.ts";
import type { PacketGen, ShapingCard } from "./parts.ts";
import { hasShapes, isOutdated, profileOf, sharesAtBounds } from "./profile.ts";
import { createProfileSender } from "./profilesender.ts";
import { CAPTURE_DELTAS, type PacketGenState } from "./records.ts";
import { createShapeBar } from "./shapebar.ts";
import { changed } from "./state.ts";

const FOLDED_KEY = "kv.pg.shapingFolded";

const HELP =
  'What the device does with the gap while it sends. Off leaves the inter-frame gap above in charge and every frame is spaced alike. A shape walks between two bounds - in load, which are shares of the link the device converts into gaps itself, or in gap, which are the eight-byte words the engine counts. Jitter spreads every single gap on top of that, and the swing is what happens between two steps of the shape: "even" alternates the two whole words either side of the target so the mean load is exact rather than rounded to the engine grid. The plan underneath draws what comes out: where the gaps land, and what share of the link that adds up to.';

export function createShapingCard({
  context,
  state,
  settle,
}: Pick<PacketGen, "context" | "state" | "settle">): ShapingCard {
  const plan = createGenPlan();
  const sender = createProfileSender({ context, state });
  const note = el("span", { class: "muted shaping-note", role: "status" });
  /** Why the unit was not asked for the shape shown; null when it was. */
  let unasked: string | null = null;

  function drawPlan(now: PacketGenState): void {
    const frames = outgoing(now);
    plan.setConfig({
      frames,
      port: planPort(frames),
      profile: now.shaping.mode === "off" ? null : profileOf(now),
      run: runLength(now),
      captureDeltas: now.gapMode === CAPTURE_DELTAS,
    });
  }

  function drawNote(): void {
    const { now } = state;
    note.classList.toggle("bad", sender.refused || unasked !== null);
    setText(note, unasked ?? noteOf(now, sender.refused) ?? "");
  }

  async function send(shown?: PacketGenState): Promise<string | null> {
    unasked = (await settle(shown)) ? null : t(state.now.taken ?? "The device refused the change.");
    if (unasked === null) await sender.send();
    drawNote();
    return unasked ?? (sender.refused ? noteOf(state.now, true) : null);
  }

  state.onChange((now, drawn) => {
    const isFree = !!drawn?.taken && now.taken === null;
    if (isFree && (sender.refused || unasked !== null)) void send();
    const others = ["frames", "gap", "gapMode", "route", "speedCur", "expert"] as const;
    const run = runLength(now) !== (drawn && runLength(drawn));
    if (!run && !changed(now, drawn, "shaping", "fpga", ...others)) return;
    drawNote();
    if (now.expert) drawPlan(now);
    // what came back from the last run is no change: the unit may be sending at another rate
    if (!drawn || now.shaping === drawn.shaping || notGenerator(context.device())) return;
    if ([now, drawn].some(({ shaping }) => shaping.mode !== "off")) void send(drawn);
  });

  const root = foldableCard(
    [cardTitle("TRAFFIC SHAPING"), help(HELP)],
    createShapeBar({ state }, note),
    plan.el,
  );
  root.setFolded(readStored(FOLDED_KEY) === "1");
  root.onFold = (folded) => void writeStored(FOLDED_KEY, folded ? "1" : "0");
  return {
    root,
    send: () => send(),
    forget: sender.forget,
    follow(before) {
      const { now } = state;
      if (sender.sent && now.shaping.mode !== "off" && isOutdated(now, before)) void send();
    },
    onTheme: plan.onTheme,
  };
}

/** What the bounds come to, or why the unit does not keep to them. */
function noteOf(now: PacketGenState, refused: boolean): string | null {
  const { mode, domain } = now.shaping;
  if (refused && now.taken) return t(now.taken);
  if (mode === "off") {
    // it goes on with a shape that it holds, but an old one refuses to have none and has none
    return refused && hasShapes(now) ? t("The device refused the change.") : null;
  }
  if (refused && domain === "gap") return t("this device does not have profiles");
  if (refused && isPause(profileOf(now).maxWords)) {
    return t("0 % needs the newer generator firmware: update it on the Device page");
  }
  if (refused) return t("this device cannot walk a profile in load");
  const shares = sharesAtBounds(now);
  if (!shares) return t("load frames to see what that comes to");
  const [hi, lo] = shares.map((share) => fixed(share, 1));
  return t("{hi} % of the link at the tightest, {lo} % at the widest", { hi, lo });
}
