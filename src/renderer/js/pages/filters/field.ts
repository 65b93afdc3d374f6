/** Lets only the frames through that have the given addresses, ports and VLAN. */

import { EITHER_SIDE, FIELD_FLAGS } from "../../../../core/shared/filters.ts";
import type { FieldFilterRecord } from "../../../../core/shared/unitrecords.ts";
import { NOT_IPV4, NOT_IPV6, NOT_MAC } from "../../frameedit.ts";
import type { PageContext, PageSignal } from "../../types.ts";
import { el, frow, select, switchInput, toggle } from "../../ui.ts";
import { createFilterCard, type Misread } from "./card.ts";
import { IP_LENGTH, ipText, MAC_LENGTH, macText, normField, parseIp, parseMac } from "./parse.ts";
import { filterCalls } from "./record.ts";

const FAMILIES = [
  [4, "IPv4"],
  [6, "IPv6"],
] as const;

const SIDES = [
  ["both", "Specify source and destination"],
  ["or", "Source or destination"],
] as const;

const PAIRS = ["MAC", "IP", "PORT"] as const;

export function createFieldFilter(context: PageContext, signal: PageSignal) {
  const id = context.deviceId();

  const family = select(FAMILIES, 4, () => {
    for (const { entry } of ips) entry.value = "";
    hintFamily();
  });
  const v6 = () => family.value === "6";
  const mac: Format = { length: MAC_LENGTH, parse: parseMac, text: macText, why: () => NOT_MAC };
  const ip: Format = {
    length: IP_LENGTH,
    parse: (text) => parseIp(text, v6()),
    text: (address) => ipText(address, v6()),
    why: () => (v6() ? NOT_IPV6 : NOT_IPV4),
  };
  /** Whether each side has its own value, or either may have the one. */
  const sides = () => select(SIDES, "both", () => {});
  const either = { MAC: sides(), IP: sides(), PORT: sides() };

  const macs = [
    addressField("srcMac", "Source MAC", FIELD_FLAGS.SRC_MAC, mac, either.MAC),
    addressField("dstMac", "Destination MAC", FIELD_FLAGS.DST_MAC, mac),
  ];
  const ips = [
    addressField("srcIp", "Source IP", FIELD_FLAGS.SRC_IP, ip, family, either.IP),
    addressField("dstIp", "Destination IP", FIELD_FLAGS.DST_IP, ip),
  ];
  const numbers = [
    numberField("srcPort", "Source Port", FIELD_FLAGS.SRC_PORT, 65535, either.PORT),
    numberField("dstPort", "Destination Port", FIELD_FLAGS.DST_PORT, 65535),
    numberField("vlanId", "VLAN ID", FIELD_FLAGS.VLAN_ID, 4095),
  ];
  const addresses = [...macs, ...ips];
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
    misread: () => addresses.flatMap(({ misread }) => misread()),
  });

  function formField(): Partial<FieldFilterRecord> {
    const flags = fields.map(({ on, flag }) => (on.checked ? flag : 0));
    const modes = PAIRS.map((pair) => (either[pair].value === "or" ? EITHER_SIDE[pair] : 0));
    const filter: Partial<FieldFilterRecord> = {
      enabled: frame.enabled.checked,
      flags: together(v6() ? FIELD_FLAGS.IPV6 : 0, ...flags),
      mode: together(...modes),
    };
    for (const { name, read } of addresses) filter[name] = read();
    for (const { name, read } of numbers) filter[name] = read();
    return filter;
  }

  function show(told: FieldFilterRecord): void {
    frame.enabled.checked = told.enabled;
    for (const { on, flag } of fields) on.checked = (told.flags & flag) !== 0;
    family.value = told.flags & FIELD_FLAGS.IPV6 ? "6" : "4";
    hintFamily();
    for (const pair of PAIRS) either[pair].value = told.mode & EITHER_SIDE[pair] ? "or" : "both";
    for (const field of addresses) field.show(told[field.name]);
    for (const field of numbers) field.show(told[field.name]);
  }

  const normalised = (filter: FieldFilterRecord | null) => filter && normField(filter);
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
  return { ...frame, enabledThere: () => applied()?.enabled === true };
}

const together = (...bits: number[]) => bits.reduce((all, bit) => all | bit, 0);

/** A kind of address: how it is typed, and what it should be where that cannot be read. */
interface Format {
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
    entry,
    read: () => (on.checked && parse(entry.value)) || new Array<number>(length).fill(0),
    show(address: readonly number[]) {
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
    read: () => (line.on.checked ? Math.trunc(Number(entry.value)) : 0),
    show(value: number) {
      entry.value = String(value);
    },
  };
}

/** A field's words, its value, how it is compared, and its switch. */
function fieldLine(label: string, entry: HTMLInputElement, choices: readonly HTMLElement[]) {
  const on = toggle(null, false, () => {});
  const row = frow(label, null, [entry, ...choices, on]);
  row.classList.add("filter-field");
  return { row, on: switchInput(on) };
}
