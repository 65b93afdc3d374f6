/** The table of a unit's identity. A line that is behind offers its update in place. */

import type { FirmwareImage } from "../../../../core/shared/unitrecords.ts";
import { type FlashKind, flashFirmware } from "../../fwflash.ts";
import { t } from "../../i18n.ts";
import type { DeviceRecord, PageContext } from "../../types.ts";
import { card, cardTitle, el, progressBar, setText } from "../../ui.ts";
import { IDENTITY, type IdentityRow, judge } from "./identity.ts";

export function createInformation(context: PageContext) {
  let shipped: FirmwareImage | null = null;
  let updating = false;

  /** The image that an update of this line would write. */
  async function imageFor(kind: FlashKind): Promise<FirmwareImage | null> {
    const device = context.device();
    if (!device) return null;
    if (kind === "fx3") return kelvane.fwBundled(device.type, kind);
    const role = device.fpgaKind === "generator" ? "generator" : "capture";
    return (await kelvane.fwBundledList(device.type, kind, role))?.[0] ?? null;
  }

  /** One update at a time, whichever line it began on. */
  function setUpdating(on: boolean): void {
    updating = on;
    for (const row of rows) row.busy(on);
  }

  async function update(row: InformationRow, kind: FlashKind): Promise<void> {
    const device = context.device();
    if (updating || !device) return;
    setUpdating(true);
    try {
      const image = await imageFor(kind);
      if (!image) {
        row.say(t("no image shipped for this model"), "muted");
        return;
      }
      const mac = device.mac?.toLowerCase();
      const now = () => context.devices().find((unit) => unit.mac?.toLowerCase() === mac);
      await flashFirmware({
        deviceId: device.id,
        path: image.path,
        kind,
        onProgress: row.progress,
        onStatus: row.say,
        present: () => now() !== undefined,
        idNow: () => now()?.id ?? null,
      });
    } finally {
      setUpdating(false);
    }
  }

  const rows = IDENTITY.map((row) => informationRow(row, update));
  return {
    root: card(
      cardTitle("Device information"),
      el("table", { class: "data identity" }, el("tbody", null, ...rows.map(({ tr }) => tr))),
    ),
    draw(device: DeviceRecord) {
      for (const row of rows) row.draw(device, shipped);
    },
    async findShipped() {
      shipped = await imageFor("fpga");
    },
    /** How the last update ended has been read. */
    forgetWords() {
      if (!updating) for (const row of rows) row.forget();
    },
  };
}

type InformationRow = ReturnType<typeof informationRow>;

function informationRow(
  row: IdentityRow,
  update: (row: InformationRow, kind: FlashKind) => Promise<void>,
) {
  const value = el("td", { class: "selectable" }, "—");
  const bar = progressBar("Update");
  bar.hidden = true;
  const words = el("span");
  const button = el("button", { type: "button", text: "Update", hidden: true });
  /** The line tells about an update in place of the versions. */
  let telling = false;

  const made = {
    tr: el(
      "tr",
      null,
      el("th", { scope: "row", text: row.label }),
      value,
      el("td", null, el("span", { class: "expected" }, bar, words)),
      el("td", { class: "action" }, button),
    ),
    draw(device: DeviceRecord, shipped: FirmwareImage | null) {
      setText(value, row.value(device) || "—");
      if (telling) return;
      const verdict = judge(row, device, shipped);
      const want = verdict?.want;
      setText(words, want ? t("needs {want}", { want: t(want) }) : verdict ? "✓" : "");
      words.className = want ? "warn" : "ok";
      button.hidden = !verdict?.update;
    },
    busy(on: boolean) {
      button.disabled = on;
      if (!on) bar.hidden = true;
    },
    progress(percent: number) {
      telling = true;
      bar.hidden = false;
      bar.value = percent;
    },
    say(text: string, cls = "subtitle") {
      telling = true;
      setText(words, text);
      words.className = cls;
    },
    forget() {
      telling = false;
    },
  };
  const { flash } = row;
  if (flash) button.addEventListener("click", () => void update(made, flash));
  return made;
}
