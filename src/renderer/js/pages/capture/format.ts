/** What the unit stamps into the traffic it captures, and what each file carries beside it. */

import type { CaptureConfig } from "../../../../core/shared/captureconfig.ts";
import type { DeviceFeatures } from "../../../../core/shared/unitrecords.ts";
import { updateFeatures } from "../../features.ts";
import { t } from "../../i18n.ts";
import { has, OPT } from "../../opts.ts";
import { type FactsBlock, facts } from "../../report/blocks.ts";
import type { PageContext } from "../../types.ts";
import {
  card,
  cardTitle,
  differsFromSaved,
  el,
  rememberSaved,
  saveButton,
  setText,
} from "../../ui.ts";
import { FIXED_SLICE, FIXED_SLICING, OWNED, SWITCHES } from "./features.ts";
import { setting, switchLine } from "./settings.ts";
import { createTimestampPlugin } from "./timestampplugin.ts";

type FormatSettings = Pick<CaptureConfig, "rawFrame" | "stats" | "microburst">;

export function createFormat(context: PageContext) {
  const id = context.deviceId();
  const device = context.device();
  const cutsAnywhere = () => has(device, OPT.SLICING);
  /** As the unit last told or took them. */
  let features: DeviceFeatures | null = null;
  /** Counts what the user changed, so that an older answer never undoes it. */
  let edits = 0;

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
  const length = el("input", { type: "number", value: 0, min: 0, max: 65535 });
  for (const moment of ["input", "change"]) length.addEventListener(moment, () => edited());
  const lengthRow = setting("Slice length (bytes):", null, length);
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
  const reason = el("div", {
    class: "setting-note",
    text: "Needs a newer Kelvane driver on this computer.",
  });
  const save = saveButton("Save", saveFeatures);
  const refusal = el("span", { class: "bad", role: "status" });

  const sliceLength = () => (cutsAnywhere() ? Math.trunc(Number(length.value)) || 0 : 0);

  /** Until the unit has told its settings, only what was switched on here is known of them. */
  function put(into: DeviceFeatures): void {
    for (const { field, input } of switches) {
      if (features || input.checked) into[field] = input.checked ? 1 : 0;
    }
    if (features || slicing?.input.checked) into.SlicingLength = sliceLength();
  }

  function take(told: DeviceFeatures): void {
    features = told;
    for (const { field, input } of switches) input.checked = told[field] === 1;
    length.value = String(told.SlicingLength ?? 0);
    arrange();
  }

  function arrange(): void {
    lengthRow.hidden = !(cutsAnywhere() && slicing?.input.checked);
  }

  /** A frame cut to nothing is no capture. */
  function keepSomething(): void {
    if (slicing?.input.checked && cutsAnywhere() && sliceLength() === 0) {
      length.value = String(FIXED_SLICE);
    }
  }

  let comparison = 0;
  async function compare(): Promise<void> {
    const form = features && { ...features };
    if (form) put(form);
    const mine = ++comparison;
    const saved = () => kelvane.featuresGetSaved(id);
    const differs = await differsFromSaved(device, "features", form, saved, OWNED);
    if (mine === comparison && differs !== null) save.dirty(differs);
  }

  function edited(): void {
    edits++;
    save.dirty(true);
    void compare();
  }

  /** The whole form goes to the unit; null when the unit did not take it. */
  async function write(): Promise<DeviceFeatures | null> {
    const taken = await updateFeatures(id, put).catch(() => null);
    if (taken && features) features = taken;
    else if (taken) take(taken);
    setText(refusal, taken ? "" : t("The device refused the change."));
    return taken;
  }

  async function applyLive(): Promise<void> {
    keepSomething();
    edited();
    arrange();
    if (await write()) await compare();
  }

  async function saveFeatures(): Promise<boolean> {
    keepSomething();
    if (!(await write())) return false;
    if (!(await kelvane.featuresSave(id))) {
      setText(refusal, t("The device refused the change."));
      return false;
    }
    rememberSaved(device, "features", await kelvane.featuresGet(id));
    await compare();
    return true;
  }

  async function applyRawFrames(on: boolean): Promise<void> {
    edits++;
    const taken = await kelvane.rawFrameSet(id, on).catch(() => null);
    if (!taken) rawFrames.input.checked = (await kelvane.rawFrameGet(id)) === true;
    setText(refusal, taken ? "" : t("The device refused the change."));
  }

  async function load(): Promise<void> {
    const before = edits;
    const [told, raw] = await Promise.all([kelvane.featuresGet(id), kelvane.rawFrameGet(id)]);
    if (!told || edits !== before) return;
    take(told);
    rawFrames.input.checked = raw === true;
    rawFrames.input.disabled = raw === null;
    setText(refusal, "");
    await compare();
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
      if (!features) await load();
      if (!features) return null;
      const told = features;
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
