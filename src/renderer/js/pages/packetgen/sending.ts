/** The line under the frame table: how the list goes out. */

import { BRAM_BYTES } from "../../../../core/shared/generatorframe.ts";
import { t } from "../../i18n.ts";
import { parseNum } from "../../locale.ts";
import { el, help, labelled, select, setText } from "../../ui.ts";
import { pacedFrames } from "./gaps.ts";
import { isOnSecond } from "./outgoing.ts";
import type { PacketGen } from "./parts.ts";
import { CAPTURE_DELTAS, FIXED_GAP, type PacketGenState, type Settings } from "./records.ts";
import { MAX_COUNT, MAX_GAP_BOX, MAX_LEAD, MAX_SPEED } from "./saved.ts";
import { frameBytes } from "./timing.ts";

const GAP_MODE_TIP =
  "Fixed gap: every frame is followed by the gap below.\nCapture deltas: the gaps reproduce the spacing recorded in the capture file.";
const SPEED_TIP =
  "Divides every gap taken from the capture: 2 replays it twice as quickly, 0.5 half as quickly. A gap never falls below one word.";
const LEAD_TIP =
  "The time from the launch to the start delimiter on the wire, in ns: the device launches the frame this much before the second. 120 is an estimate of this path (the engine, the PCS, the transceiver); a measured value replaces it.";
const PPS_HELP =
  "Free running: the frames go out as the gaps say, from the moment Start is pressed. At each PPS: every second starts one run - the frames to send, or the whole list once when that box is empty - and its first frame leaves the port with its start delimiter on the second. The second is the timestamps' one, so choosing a PPS here also puts the timestamps on it. A second that finds the last run still going sends nothing and is counted as missed.";

type Pacing = Pick<Settings, "gapMode" | "speed">;

export function createSending({ state }: Pick<PacketGen, "state">): HTMLElement {
  /** Other gaps for the rows, as the capture tells them. */
  const pace = (changed: Partial<Pacing>) =>
    state.change({
      ...changed,
      frames: pacedFrames(state.now.frames, { ...state.now, ...changed }),
    });

  /** A number box shows what the state holds, also after a text that is no number. */
  function numberBox(
    name: "gap" | "speed" | "ppsLead",
    range: { readonly min: number; readonly max: number; readonly step?: "any" },
    take: (typed: number) => void,
  ): HTMLInputElement {
    const box = el("input", { type: "number", ...range });
    const show = () => {
      box.value = String(state.now[name]);
    };
    box.addEventListener("change", () => {
      take(box.valueAsNumber || 0);
      show();
    });
    state.onChange((now, drawn) => {
      if (now[name] !== drawn?.[name]) show();
    });
    return box;
  }

  const gapMode = select(
    [
      [FIXED_GAP, "Fixed gap"],
      [CAPTURE_DELTAS, "Capture deltas"],
    ],
    FIXED_GAP,
    (mode) => pace({ gapMode: mode === String(FIXED_GAP) ? FIXED_GAP : CAPTURE_DELTAS }),
  );
  gapMode.title = t(GAP_MODE_TIP);
  const speed = labelled(
    "Speed ×",
    numberBox("speed", { min: 0, max: MAX_SPEED, step: "any" }, (typed) =>
      pace({ speed: typed || 1 }),
    ),
  );
  speed.title = t(SPEED_TIP);
  const gap = labelled(
    "Inter-frame gap",
    numberBox("gap", { min: 1, max: MAX_GAP_BOX }, (typed) =>
      state.change({ gap: Math.floor(typed) || 1 }),
    ),
    t("× 8 byte times"),
  );

  const pps = select(
    [
      ["off", "Free running"],
      ["gps", "At each GPS PPS"],
      ["ext", "At each external PPS"],
    ],
    "off",
    (start) => state.change({ pps: start === "gps" || start === "ext" ? start : "off" }),
  );
  const lead = numberBox("ppsLead", { min: -MAX_LEAD, max: MAX_LEAD }, (typed) =>
    state.change({ ppsLead: Math.round(typed) }),
  );
  const leadGroup = labelled("Lead", lead, "ns");
  leadGroup.title = t(LEAD_TIP);
  const ppsNote = el("span", { class: "muted" });
  const onSecond = el(
    "span",
    { class: "pps" },
    labelled("Send", pps),
    help(PPS_HELP),
    leadGroup,
    ppsNote,
  );

  const countWords = el("span");
  const count = el("input", { type: "text", class: "count", inputmode: "numeric" });
  const showCount = () => {
    count.value = state.now.count > 0 ? String(state.now.count) : "";
  };
  count.addEventListener("change", () => {
    const typed = count.value.trim() === "" ? 0 : Math.floor(parseNum(count.value));
    // a text that is no number must not send for ever
    if (typed >= 0) state.change({ count: Math.min(typed, MAX_COUNT) });
    showCount();
  });

  const route = select(
    [
      [1, "Port A"],
      [2, "Port B"],
      [4, "Per packet"],
    ],
    1,
    (port) => state.change({ route: port === "4" ? 4 : port === "2" ? 2 : 1 }),
  );
  const memory = el("span", { class: "memory" });

  function drawCount(now: PacketGenState): void {
    const perSecond = isOnSecond(now);
    setText(countWords, t(perSecond ? "Frames each second" : "Frames to send"));
    count.placeholder = t(perSecond ? "The list once" : "Loop forever");
    lead.disabled = !perSecond;
    setText(ppsNote, perSecond ? now.ppsNote : "");
  }

  function drawMemory({ frames }: PacketGenState): void {
    const bytes = frameBytes(frames);
    const room = `${bytes.toLocaleString()} / ${BRAM_BYTES.toLocaleString()}`;
    setText(memory, bytes > 0 ? `${room} ${t("bytes")}` : "");
    memory.classList.toggle("muted", bytes <= BRAM_BYTES);
    memory.classList.toggle("bad", bytes > BRAM_BYTES);
  }

  state.onChange((now, drawn) => {
    gapMode.value = String(now.gapMode);
    pps.value = now.pps;
    route.value = String(now.route);
    if (now.count !== drawn?.count) showCount();
    speed.hidden = now.gapMode === FIXED_GAP;
    // a row that the capture tells no gap follows this one, too
    gap.hidden = now.gapMode !== FIXED_GAP && now.frames.every(({ gapWords }) => gapWords > 0);
    onSecond.hidden = !now.ppsShown;
    drawCount(now);
    if (now.frames !== drawn?.frames) drawMemory(now);
  });

  return el(
    "div",
    { class: "sending" },
    gapMode,
    speed,
    gap,
    onSecond,
    labelled(countWords, count),
    labelled("Output", route),
    memory,
  );
}
