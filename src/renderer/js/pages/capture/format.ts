/** What the unit stamps into the traffic it captures, and what each file carries beside it. */

import type { CaptureConfig } from "../../../../core/shared/captureconfig.ts";
import type { Reading } from "../../../../core/shared/reading.ts";
import { type DeviceFeatures, FIXED_SLICE } from "../../../../core/shared/unitrecords.ts";
import { createFeatureForm } from "../../featureform.ts";
import { featureCalls } from "../../features.ts";
import { t } from "../../i18n.ts";
import { has, OPT } from "../../opts.ts";
import { type FactsBlock, facts } from "../../report/blocks.ts";
import { NEEDS_DRIVER } from "../../requires.ts";
import type { PageContext } from "../../types.ts";
import { card, cardTitle, el, frow, saveButton, setText, setTip, switchLine } from "../../ui.ts";
import { FIXED_SLICING, OWNED, SWITCHES } from "./features.ts";
import { createTimestampPlugin } from "./timestampplugin.ts";

type FormatSettings = Pick<CaptureConfig, "rawFrame" | "stats" | "microburst">;

/** Changed in the middle of a capture, the rest of its file would be misread. */
const FIXED =
  "Not during a capture: its file says at the start whether frames have a preamble and an FCS.";

export function createFormat(context: PageContext) {
  const id = context.deviceId();
  const device = context.device();
  const cutsAnywhere = () => has(device, OPT.SLICING);

  const plugin = createTimestampPlugin(() => context.openHome());
  const switches = SWITCHES.map(({ field, label, help }) => {
    const fixedCut = field === "Slicing" && !cutsAnywhere();
    const told = field === "EnableTimestamps" ? () => plugin.help(help) : help;
    return {
      field,
      ...switchLine(
        fixedCut ? FIXED_SLICING.label : label,
        fixedCut ? FIXED_SLICING.help : told,
        false,
        () => void applyLive(),
      ),
    };
  });
  const slicing = switches.find(({ field }) => field === "Slicing");
  const keepFcs = switches.find(({ field }) => field === "KeepCRC32Field");
  const length = el("input", { type: "number", value: 0, min: 0, max: 65535 });
  for (const moment of ["input", "change"]) length.addEventListener(moment, () => form.edited());
  const lengthRow = frow("Slice length (bytes):", null, length);
  lengthRow.classList.add("sub");

  const rawFrames = switchLine(
    "Raw frames",
    "Deliver every frame exactly as it arrived - preamble and FCS included - aligned on the start delimiter alone, with no fragment filter and no link-stability gate.",
    false,
    (on) => void applyRawFrames(on),
  );
  const stats = switchLine(
    "Statistics in the file",
    "Once a second, an Interface Statistics Block per port: what the device received, kept and lost since the capture started, and the state of its timestamp source. Wireshark shows them in Capture File Properties; a reader that has never seen them ignores them.",
    true,
  );
  const microburst = switchLine(
    "Microburst records in the file",
    "What the microburst detector measures, written into the file beside the frames: each second's summary, the peaks, the senders, and every burst with the senders that caused it. They sit on interfaces of their own, so the frames are untouched; the Kelvane plugin for Wireshark decodes them, and a reader that has never seen them ignores them.",
    false,
  );
  const reason = el("div", { class: "setting-note", text: NEEDS_DRIVER });
  const save = saveButton("Save", async () => (await apply()) && (await form.keep()));
  const refusal = el("span", { class: "bad", role: "status" });
  const answered = (well: boolean) =>
    setText(refusal, well ? "" : t("The device refused the change."));
  const form = createFeatureForm(device, featureCalls(id), {
    owned: OWNED,
    show,
    put: (into) => Object.assign(into, changes()),
    light: save.dirty,
    answered,
  });

  const sliceLength = () => (cutsAnywhere() ? Math.trunc(Number(length.value)) || 0 : 0);

  /** As the page last showed them, or itself wrote them. */
  let known: Partial<DeviceFeatures> = {};

  /** What was changed here alone: another program may have changed the rest. */
  function changes(): Partial<DeviceFeatures> {
    const changed: Partial<DeviceFeatures> = {};
    for (const { field, input } of switches) {
      if (input.checked !== (known[field] === 1)) changed[field] = input.checked ? 1 : 0;
    }
    if (isTyped()) changed.SlicingLength = sliceLength();
    return changed;
  }

  const isTyped = () => sliceLength() !== (known.SlicingLength ?? 0);

  function show(told: DeviceFeatures): void {
    // a click that waits must find its control, and what was shown beside it, as they were
    if (open > 0) return;
    for (const { field, input } of switches) input.checked = told[field] === 1;
    // one that waits for Save stays
    if (!isTyped()) length.value = String(told.SlicingLength ?? 0);
    known = told;
    arrange();
  }

  /** The last of several changes shows what the unit made of them all. */
  let open = 0;
  /** One that is under way may still bring another length. */
  const isCutSo = () => open === 0 && !isTyped();

  async function apply(): Promise<boolean> {
    const cut = sliceLength();
    // 0 is no length: the field holds it until the unit has told one
    const isNew = cut > 0 && !isCutSo();
    open++;
    let before = known;
    const taken = await form.change((into) => {
      const changed = changes();
      // half a number would cut the capture that runs: what is typed since the click waits
      if (sliceLength() !== cut) changed.SlicingLength = isNew ? cut : into.SlicingLength;
      Object.assign(into, changed);
      // a frame cut to nothing is no capture
      if (into.Slicing === 1 && cutsAnywhere()) into.SlicingLength ||= FIXED_SLICE;
      before = known;
      known = { ...known, ...changed };
    });
    if (!taken) known = before;
    open--;
    const told = form.applied();
    if (taken && told) show(told);
    return taken;
  }

  function arrange(): void {
    lengthRow.hidden = !(cutsAnywhere() && slicing?.input.checked);
  }

  async function applyLive(): Promise<void> {
    arrange();
    form.edited();
    await apply();
  }

  /** Counts the switch's turns, so that an older answer never undoes one. */
  let turns = 0;
  async function applyRawFrames(on: boolean): Promise<void> {
    turns++;
    const taken = await kelvane.rawFrameSet(id, on).catch(() => null);
    if (!taken) rawFrames.input.checked = (await kelvane.rawFrameGet(id)) === true;
    answered(taken === true);
  }

  async function load(): Promise<void> {
    const before = turns;
    const [told, raw] = await Promise.all([form.load(), kelvane.rawFrameGet(id)]);
    if (!told || turns !== before) return;
    if (raw !== null) rawFrames.input.checked = raw;
    tellsRaw = raw !== null;
    guardFile();
  }

  let tellsRaw = true;
  let captured = false;
  let capturedElsewhere = false;
  function guardFile(): void {
    rawFrames.input.disabled = captured || !tellsRaw;
    if (keepFcs) {
      keepFcs.input.disabled = captured;
      // a click that came too late was refused, and would have every later change refused
      if (captured) keepFcs.input.checked = form.applied()?.KeepCRC32Field === 1;
    }
    for (const line of [rawFrames, keepFcs]) if (line) setTip(line.row, captured ? t(FIXED) : "");
  }

  /** The driver may have been renewed since the page was last shown. */
  function offerMicrobursts(): void {
    const can = device?.captureMb;
    microburst.row.hidden = !can;
    reason.hidden = can !== "driver";
    microburst.input.disabled = can !== "ok";
    if (can !== "ok") microburst.input.checked = false;
  }
  arrange();
  offerMicrobursts();

  return {
    root: card(
      cardTitle("CAPTURE FORMAT"),
      switches.flatMap(({ field, row }) =>
        field === "EnableTimestamps" ? [row, plugin.note] : row,
      ),
      lengthRow,
      rawFrames.row,
      stats.row,
      microburst.row,
      reason,
      el("div", { class: "actions" }, save, refusal),
    ),
    load,

    take({ block, capture, captureState }: Reading): void {
      const isNews = block && OWNED.some((field) => block[field] !== known[field]);
      if (isNews && open === 0) void load();
      if (!capture) return;
      const { kind = "none", orphan } = captureState ?? {};
      capturedElsewhere = !capture.running && kind !== "none" && !orphan;
      captured = capture.running || capturedElsewhere;
      guardFile();
    },

    /**
     * A typed length waits for Save or a switch, but the next capture is cut as the page says. One
     * that runs is not; a stop is known here before any reading tells of it.
     */
    async writeLength(): Promise<boolean> {
      const runs = capturedElsewhere || context.device()?.running;
      if (runs || !slicing?.input.checked || !cutsAnywhere()) return true;
      return (sliceLength() > 0 && isCutSo()) || apply();
    },

    /** What the driver and Wireshark offer, each time the page is shown. */
    refresh(): void {
      void plugin.refresh();
      offerMicrobursts();
    },

    read: (): FormatSettings => ({
      rawFrame: rawFrames.input.checked,
      stats: stats.input.checked,
      microburst: microburst.input.checked,
    }),

    /** Raw frames are the unit's to tell. */
    show(settings: FormatSettings): void {
      stats.input.checked = settings.stats !== false;
      microburst.input.checked = settings.microburst === true && !microburst.input.disabled;
    },

    async report(): Promise<FactsBlock | null> {
      if (!form.applied()) await load();
      const told = form.applied();
      if (!told) return null;
      const cut = cutsAnywhere() ? told.SlicingLength : FIXED_SLICE;
      return facts(t("Capture settings"), [
        ...SWITCHES.map(
          ({ field, label }) => [t(label), t(told[field] === 1 ? "on" : "off")] as const,
        ),
        [t("Slice length"), told.Slicing === 1 ? `${cut} B` : "—"],
      ]);
    },
  };
}
