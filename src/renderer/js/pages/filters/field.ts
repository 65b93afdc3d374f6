/** Lets only the frames through that have the given addresses, ports and VLAN. */

import { EITHER_SIDE, FIELD_FLAGS } from "../../../../core/shared/filters.ts";
import type { FieldFilterRecord } from "../../../../core/shared/unitrecords.ts";
import { NOT_IPV4, NOT_IPV6, NOT_MAC } from "../../frameedit.ts";
import type { PageContext, PageSignal } from "../../types.ts";
import { el, frow, select, switchInput, toggle } from "../../ui.ts";
import { createFilterCard, type Misread } from "./card.ts";
import { IP_LENGTH, ipText, MAC_LENGTH, macText, normField, parseIp, parseMac } from "./parse.ts";
import { filterCalls } from "./record.ts";

/**
 * The menu's value reads back as a string, which is why v6() compares with "6".
 */
const FAMILIES = [
  [4, "IPv4"],
  [6, "IPv6"],
] as const;

/**
 * "both" leaves the pair's mode bit at 0, and "or" sets it.
 */
const SIDES = [
  ["both", "Specify source and destination"],
  ["or", "Source or destination"],
] as const;

/**
 * These names are the keys of either, pairs and EITHER_SIDE alike, so one loop can serve all
 * three.
 */
const PAIRS = ["MAC", "IP", "PORT"] as const;

export function createFieldFilter(context: PageContext, signal: PageSignal) {
  const id = context.deviceId();

  // An address typed for one family cannot be read as the other, so a change of family empties
  // both rows and switches them off.
  const family = select(FAMILIES, 4, () => {
    for (const { clear } of ips) clear();
    hintFamily();
  });
  const v6 = () => family.value === "6";
  const mac: Format = { length: MAC_LENGTH, parse: parseMac, text: macText, why: () => NOT_MAC };
  // One format serves both families: it asks v6() at each call, so it follows the menu without
  // being rebuilt.
  const ip: Format = {
    length: IP_LENGTH,
    parse: (text) => parseIp(text, v6()),
    text: (address) => ipText(address, v6()),
    why: () => (v6() ? NOT_IPV6 : NOT_IPV4),
  };
  /** Whether each side has its own value, or either may have the one. */
  const sides = () => select(SIDES, "both", () => {});
  // One menu for each pair. It stands in the source's row and governs the destination as well.
  const either = { MAC: sides(), IP: sides(), PORT: sides() };

  const macs = [
    addressField("srcMac", "Source MAC", FIELD_FLAGS.SRC_MAC, mac, either.MAC),
    addressField("dstMac", "Destination MAC", FIELD_FLAGS.DST_MAC, mac),
  ];
  const ips = [
    addressField("srcIp", "Source IP", FIELD_FLAGS.SRC_IP, ip, family, either.IP),
    addressField("dstIp", "Destination IP", FIELD_FLAGS.DST_IP, ip),
  ];
  const ports = [
    numberField("srcPort", "Source Port", FIELD_FLAGS.SRC_PORT, 65535, either.PORT),
    numberField("dstPort", "Destination Port", FIELD_FLAGS.DST_PORT, 65535),
  ];
  const vlan = numberField("vlanId", "VLAN ID", FIELD_FLAGS.VLAN_ID, 4095);
  const pairs = { MAC: macs, IP: ips, PORT: ports };
  const addresses = [...macs, ...ips];
  const numbers = [...ports, vlan];
  const fields = [...addresses, ...numbers];

  for (const { entry } of macs) entry.placeholder = "**:**:**:**:**:**";
  function hintFamily(): void {
    for (const { entry } of ips) entry.placeholder = v6() ? "*:*:*:*:*:*:*:*" : "*.*.*.*";
  }
  hintFamily();

  const frame = createFilterCard(context.device(), signal, {
    title: "FIELD FILTER",
    body: fields.map(({ row }) => row),
    enable: {
      label: "Enable filter",
      line: "Drop every packet that does not match the enabled fields.",
    },
    // Gathers the addresses that are switched on and cannot be read. The card then marks them and
    // does not send the filter.
    misread: () => addresses.flatMap(({ misread }) => misread()),
  });

  // Builds the record from the controls. With the MAC menu on "or" and the source alone switched
  // on, both MAC flags are set and both addresses hold the source's value.
  function formField(): Partial<FieldFilterRecord> {
    const addressed = [...readFrom(macs, either.MAC), ...readFrom(ips, either.IP)];
    // The VLAN has no other side, so it is read from its own row.
    const numbered = [...readFrom(ports, either.PORT), { field: vlan, from: vlan }];
    // The flag is the field's own, but the switch is that of the row it is read from. This is how
    // an empty side gets its flag.
    const flags = [...addressed, ...numbered].map(({ field, from }) =>
      from.on.checked ? field.flag : 0,
    );
    const modes = PAIRS.map((pair) => (either[pair].value === "or" ? EITHER_SIDE[pair] : 0));
    const filter: Partial<FieldFilterRecord> = {
      enabled: frame.enabled.checked,
      flags: together(v6() ? FIELD_FLAGS.IPV6 : 0, ...flags),
      mode: together(...modes),
    };
    for (const { field, from } of addressed) filter[field.name] = from.read();
    for (const { field, from } of numbered) filter[field.name] = from.read();
    return filter;
  }

  // The order matters: an address row shows its value if its switch is on, and an IP address is
  // written for the family chosen by then. So switches and family come before the values, and
  // showOnce() comes last, as it compares what the entries hold.
  function show(told: FieldFilterRecord): void {
    frame.enabled.checked = told.enabled;
    for (const { on, flag } of fields) on.checked = (told.flags & flag) !== 0;
    family.value = told.flags & FIELD_FLAGS.IPV6 ? "6" : "4";
    // Setting the menu's value from code fires no change event, so the placeholders are brought in
    // line here.
    hintFamily();
    for (const pair of PAIRS) either[pair].value = told.mode & EITHER_SIDE[pair] ? "or" : "both";
    for (const field of addresses) field.show(told[field.name]);
    for (const field of numbers) field.show(told[field.name]);
    for (const pair of PAIRS) if (either[pair].value === "or") showOnce(pairs[pair]);
  }

  // Null, for a filter the unit did not tell, passes through unchanged.
  const normalised = (filter: FieldFilterRecord | null) => filter && normField(filter);
  // Both the applied and the saved filter are normalised as they arrive, so that they are compared
  // in the same form.
  const applied = frame.holds<FieldFilterRecord>({
    calls: filterCalls("field", {
      get: () => kelvane.fieldFilterGet(id).then(normalised),
      getSaved: () => kelvane.fieldFilterGetSaved(id).then(normalised),
      set: (filter) => kelvane.fieldFilterSet(id, filter),
      save: () => kelvane.fieldFilterSave(id),
    }),
    show,
    read: formField,
  });
  // Tells of the filter the unit applies and not of the switch on the card. As long as the unit
  // has told nothing, the answer is false.
  return { ...frame, enabledThere: () => applied()?.enabled === true };
}

/**
 * Joins flags into one number. A 0 for a field that is off adds nothing, and no bits at all give
 * 0.
 */
const together = (...bits: number[]) => bits.reduce((all, bit) => all | bit, 0);

interface Side {
  readonly on: HTMLInputElement;
  readonly entry: HTMLInputElement;
  clear(): void;
}

/** Where either side may match, a side without a value of its own is read from the other's row. */
function readFrom<Field extends Side>(sides: readonly Field[], either: HTMLSelectElement) {
  // With "or", the first side that is switched on lends its value to one that is off. If both are
  // on, each keeps its own, and if neither is, each is read from its own row and counts as off.
  const given = either.value === "or" ? sides.find(({ on }) => on.checked) : undefined;
  return sides.map((field) => ({ field, from: field.on.checked ? field : (given ?? field) }));
}

/** A value for both sides stands in the source's row alone: the next one then replaces both. */
function showOnce(sides: readonly Side[]): void {
  const [source, destination] = sides;
  const both = sides.every(({ on }) => on.checked);
  // Reading the controls gives the same filter again, as readFrom() fills the emptied destination
  // from the source. Two different values both stay on show.
  if (both && source?.entry.value === destination?.entry.value) destination?.clear();
}

/** A kind of address: how it is typed, and what it should be where that cannot be read. */
interface Format {
  /**
   * In numbers of the parsed address, so that an address that is off can be filled up with zeros.
   */
  readonly length: number;
  parse(text: string): number[] | null;
  text(address: readonly number[]): string;
  why(): string;
}

function addressField<Name extends string>(
  name: Name,
  label: string,
  flag: number,
  { length, parse, text, why }: Format,
  ...choices: HTMLElement[]
) {
  const entry = el("input", { type: "text", spellcheck: "false", autocomplete: "off" });
  const line = fieldLine(label, entry, choices);
  const { on } = line;
  return {
    ...line,
    name,
    flag,
    // A row that is off gives zeros at full length, and so does text that cannot be read. The
    // latter is not sent, as misread() makes the card stop before it sets anything.
    read: () => (on.checked && parse(entry.value)) || new Array<number>(length).fill(0),
    show(address: readonly number[]) {
      // Leaves a row that is off empty, so its switch must be set before this is called.
      entry.value = on.checked ? text(address) : "";
    },
    misread: (): Misread[] => (on.checked && !parse(entry.value) ? [{ entry, why: why() }] : []),
  };
}

function numberField<Name extends string>(
  name: Name,
  label: string,
  flag: number,
  max: number,
  ...choices: HTMLElement[]
) {
  const entry = el("input", { type: "number", value: 0, min: 0, max });
  const line = fieldLine(label, entry, choices);
  return {
    ...line,
    name,
    flag,
    // A fraction is cut off, so 80.9 gives 80, and an empty entry gives 0.
    read: () => (line.on.checked ? Math.trunc(Number(entry.value)) : 0),
    show(value: number) {
      entry.value = String(value);
    },
  };
}

/** A field's words, its value, how it is compared, and its switch, which follows what is typed. */
function fieldLine(label: string, entry: HTMLInputElement, choices: readonly HTMLElement[]) {
  const switched = toggle(null, false, () => {});
  const on = switchInput(switched);
  const row = frow(label, null, [entry, ...choices, switched]);
  row.classList.add("filter-field");
  entry.addEventListener("input", () => {
    if (document.activeElement !== entry) return; // the wheel turns numbers that are scrolled past
    // In a text entry valueAsNumber is NaN, and NaN < 1 is false, so any text but blanks switches
    // the row on. In a number entry 80 switches it on, while 0 or nothing switches it off.
    on.checked = entry.value.trim() !== "" && !(entry.valueAsNumber < 1);
  });
  return {
    row,
    on,
    entry,
    clear() {
      on.checked = false;
      entry.value = entry.defaultValue;
    },
  };
}
