/** Which types of packets reach the capture, and whether broken frames do. */

import type { PacketType } from "../../../../core/shared/filters.ts";
import type { DeviceFeatures, TypeSelection } from "../../../../core/shared/unitrecords.ts";
import { featureCalls } from "../../features.ts";
import { t } from "../../i18n.ts";
import { listed } from "../../phrases.ts";
import type { Fact } from "../../report/blocks.ts";
import type { PageContext, PageSignal } from "../../types.ts";
import { el, help, subtitle } from "../../ui.ts";
import { createFilterCard } from "./card.ts";
import { filterCalls } from "./record.ts";
import { TYPE_GROUPS } from "./typegroups.ts";

const FRAMES_HELP =
  "Valid frames is the filter’s own bit for frames with a good FCS. Invalid frames is the Transmit CRC errors feature: whether bad-FCS frames enter the pipeline at all.";

/**
 * Joins two records in one card: the selection of types, and the single field of the unit's
 * features that lets broken frames in. Each has its own calls and its own way to tell what was
 * changed, so setting one does not rewrite the other without need.
 */
export function createTypes(context: PageContext, signal: PageSignal) {
  const id = context.deviceId();
  const device = context.device();
  // Holds only the types that this bitstream knows. A name missing here is how the selection
  // recognises a type without a chip.
  const chips = new Map<PacketType, HTMLInputElement>();
  const chipOf = (name: PacketType, label: string) => {
    const made = chip(label);
    chips.set(name, made.input);
    return made;
  };

  /** How the page last showed each chip. One that is changed, or meant though it looks as before, differs. */
  const known = new Map<HTMLInputElement, boolean>();
  // An input that is not in the map yields undefined, which equals neither true nor false, so it
  // counts as changed. That also holds for every chip before the first answer is shown.
  const isChanged = (input: HTMLInputElement) => input.checked !== known.get(input);
  function put(input: HTMLInputElement, passes: boolean): void {
    input.checked = passes;
    known.set(input, passes);
  }
  // Forgetting the shown state marks the chips as changed. After "All on", a chip that was on
  // already is sent too, and so overrules what another program may have set meanwhile.
  const means = (inputs: readonly HTMLInputElement[]) => {
    for (const input of inputs) known.delete(input);
  };

  const valid = chipOf("valid", "Valid frames (CRC)");
  // Made without chipOf, so it stays out of the map: it belongs to the features, not to the type
  // selection.
  const invalid = chip("Invalid frames (CRC)");
  const groups = TYPE_GROUPS.map(({ title, types, within }) => {
    // A device without a known bitstream counts as 0 and gets only the chips that ask for none.
    // This list hides the outer map of the same name within the callback.
    const known = types.filter(({ since = 0 }) => (device?.fpga ?? 0) >= since);
    const made = known.map(({ name, label }) => chipOf(name, label));
    return { root: chipGroup(title, made, means), within };
  });
  const arrange = () => {
    for (const { root, within } of groups) {
      root.hidden = within !== undefined && !chips.get(within)?.checked;
    }
  };

  const frame = createFilterCard(device, signal, {
    title: "PACKET TYPE FILTER",
    body: [
      subtitle(
        "Only the selected packet types reach the capture. Set applies now, Save keeps the selection across power cycles.",
      ),
      el(
        "div",
        { class: "type-groups", onchange: arrange },
        chipGroup("Frames", [valid, invalid], means, help(FRAMES_HELP)),
        groups.map(({ root }) => root),
      ),
    ],
  });

  /** A type that this bitstream does not know passes: the next one may, and would block it. */
  function selection(counts: (input: HTMLInputElement) => boolean): Partial<TypeSelection> {
    // "valid" is added because no group lists it.
    const names = TYPE_GROUPS.flatMap(({ types }) => types.map(({ name }) => name));
    const wanted = ["valid" as const, ...names].filter((name) => {
      const input = chips.get(name);
      return !input || counts(input);
    });
    // With ARP as the only change on bitstream 445, the result holds arp as its chip says, and
    // true for unicast and the other types without a chip.
    return Object.fromEntries(wanted.map((name) => [name, chips.get(name)?.checked ?? true]));
  }

  const applied = frame.holds<TypeSelection>({
    calls: filterCalls("types", {
      get: () => kelvane.typeFilterGet(id),
      getSaved: () => kelvane.typeFilterGetSaved(id),
      set: (types) => kelvane.typeFilterSet(id, types),
      save: () => kelvane.typeFilterSave(id),
    }),
    show(told) {
      // A type that the answer leaves out is shown as not captured. The groups are arranged
      // afterwards, since that depends on the chips just set.
      for (const [name, input] of chips) put(input, told[name] === true);
      arrange();
    },
    // The full selection serves to compare the card with the unit. For Set, only the changes are
    // laid over a freshly read record.
    read: () => selection(() => true),
    changes: () => selection(isChanged),
  });

  const features = featureCalls(id);
  const brokenFrames = () => (invalid.input.checked ? 1 : 0);
  frame.holds<DeviceFeatures>({
    calls: {
      ...features,
      /** Most changes are of types alone, and leave the features in peace. */
      update: (into) => (isChanged(invalid.input) ? features.update(into) : features.get()),
    },
    owned: ["TransmitCrcErrors"],
    show(told) {
      // Any value but 0 shows as on, while the card itself writes 1 or 0.
      put(invalid.input, told.TransmitCrcErrors !== 0);
    },
    read: () => ({ TransmitCrcErrors: brokenFrames() }),
    changes: () => (isChanged(invalid.input) ? { TransmitCrcErrors: brokenFrames() } : {}),
  });

  return {
    ...frame,

    /** How many types the unit keeps from the capture, those included that have no chip. */
    blocked: () => Object.values(applied() ?? {}).filter((passes) => !passes).length,

    // Counts only types with a chip, "valid" among them: with 2 of 20 chips off, it tells "18 /
    // 20". Nothing is told until the unit's selection is known.
    facts(): Fact[] {
      const told = applied();
      if (!told) return [];
      const out = [...chips.keys()].filter((name) => !told[name]);
      return [
        [t("Types captured"), `${chips.size - out.length} / ${chips.size}`],
        [t("Filtered out"), listed(...out) || t("none")],
      ];
    },
  };
}

interface Chip {
  readonly root: HTMLElement;
  /** Checked while its packets are captured. */
  readonly input: HTMLInputElement;
}

function chip(label: string): Chip {
  const input = el("input", { type: "checkbox" });
  return {
    input,
    root: el(
      "label",
      { class: "type-chip" },
      input,
      el("span", { text: label }),
      el("span", { class: "state on", text: "captured" }),
      el("span", { class: "state off", text: "not captured" }),
    ),
  };
}

/** `means` is told of the chips of a group that is turned on or off as a whole. */
function chipGroup(
  title: string,
  chips: readonly Chip[],
  means: (inputs: readonly HTMLInputElement[]) => void,
  info?: HTMLElement,
): HTMLElement {
  const turn = (text: string, on: boolean) =>
    el("button", {
      type: "button",
      class: "link",
      text,
      onclick() {
        // Setting `checked` from code fires no change event, so one is sent by hand. It bubbles up
        // to the listener that arranges the groups. The chips are marked as changed first, so that
        // listeners already find them so.
        for (const { input } of chips) input.checked = on;
        means(chips.map(({ input }) => input));
        grid.dispatchEvent(new Event("change", { bubbles: true }));
      },
    });
  const grid = el(
    "div",
    { class: chips.length > 6 ? "type-grid wide" : "type-grid" },
    chips.map(({ root }) => root),
  );
  return el(
    "div",
    { class: "type-group", role: "group", "aria-label": t(title) },
    el(
      "div",
      { class: "type-heading" },
      el("span", { text: title }),
      info,
      turn("All on", true),
      turn("All off", false),
    ),
    grid,
  );
}
