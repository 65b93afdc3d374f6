/** What a module says of itself, by SFF-8472: the lines of its card and of the report. */

import type { SfpDom, SfpModule } from "../../../../core/shared/unitrecords.ts";
import { unb64 } from "../../base64.ts";
import { be16, hex, hexOf } from "../../dissect/bytes.ts";
import { t } from "../../i18n.ts";
import { OS_LOCALE } from "../../locale.ts";

/** A section's name alone, or what the module says under a label. */
export type ModuleRow = readonly [section: string] | readonly [label: string, value: string];

type Names = ReadonlyMap<number, string>;

const IDENTIFIERS: Names = new Map([
  [0x02, "SFP"],
  [0x03, "SFP or SFP+"],
]);

const CONNECTORS: Names = new Map([
  [0x00, "Unknown"],
  [0x01, "SC"],
  [0x07, "LC"],
  [0x0b, "Optical pigtail"],
  [0x21, "Copper pigtail"],
  [0x22, "RJ45"],
  [0x23, "No separable connector"],
]);

const ENCODINGS: Names = new Map([
  [0, "Unspecified"],
  [1, "8B10B"],
  [2, "4B5B"],
  [3, "NRZ"],
  [4, "Manchester"],
  [5, "SONET"],
  [6, "64B66B"],
]);

/** In byte 8: an attached cable, which says something else where others tell their wavelength. */
const COPPER_CABLE = 0x0c;

/** Null for an empty cage, and for one that could not be read. */
export function decode(module: SfpModule | null, live: SfpDom | null): readonly ModuleRow[] | null {
  if (!module?.present) return null;
  const page = unb64(module.raw) ?? new Uint8Array();
  const byte = (at: number) => page[at] ?? 0;
  const named = (names: Names, at: number) => names.get(byte(at)) ?? hex(byte(at), 2);
  // a rate too high for its own byte stands in that of the upper margin
  const isFast = byte(12) === 0xff;
  return [
    ["Module"],
    ["Status", "Present"],
    ["Vendor name", module.vendor || "—"],
    ["Vendor OUI", `0x${hexOf(page, 37, 40)}`],
    ["Model", module.partNumber || "—"],
    ["Revision", module.revision || "—"],
    ["Date code", dateText(page)],
    ["Serial number", module.serial || "—"],
    ["Interface"],
    ["Bitrate, nominal", specified(isFast ? byte(66) * 250 : module.nominalRateMbps, "Mbps")],
    ["Upper bitrate margin", specified(byte(isFast ? 67 : 66), "%")],
    ["Lower bitrate margin", specified(byte(67), "%")],
    ["Encoding", named(ENCODINGS, 11)],
    ["Rate ID", byte(13) === 0 ? "Unspecified" : hex(byte(13), 2)],
    ["Identity"],
    ["Identifier", named(IDENTIFIERS, 0)],
    ["Ext. identifier", hex(byte(1), 2)],
    ["Connector", named(CONNECTORS, 2)],
    ["Wavelength", specified(byte(8) & COPPER_CABLE ? 0 : be16(page, 60), "nm")],
    ["Diagnostics", module.diagnostics ? "Present" : "Absent"],
    ["Checksums", module.ccBaseOk && module.ccExtOk ? "Both correct" : "MISMATCH"],
    ...(live ? liveRows(live) : []),
  ];
}

const liveRows = (live: SfpDom): readonly ModuleRow[] => [
  ["Live diagnostics (DDM)"],
  ["Temperature", `${figure(live.tempC)} °C`],
  ["Supply voltage", `${figure(live.vccV)} V`],
  ["Laser bias", `${figure(live.biasmA)} mA`],
  ["TX power", powerText(live.txdBm, live.txuW)],
  ["RX power", powerText(live.rxdBm, live.rxuW)],
];

const specified = (value: number, unit: string) =>
  value === 0 ? "Unspecified" : `${value} ${t(unit)}`;

const powerText = (dBm: number | null, uW: number) =>
  dBm === null ? "—" : `${figure(dBm)} dBm (${figure(uW)} µW)`;

const FIGURE = new Intl.NumberFormat(OS_LOCALE, { maximumFractionDigits: 3, useGrouping: false });
const figure = (value: number) => FIGURE.format(value);

/** As the module has it, where it does not hold to YYMMDD. */
function dateText(page: Uint8Array): string {
  const code = String.fromCharCode(...page.subarray(84, 90));
  const [, year, month, day] = /^(\d\d)(\d\d)(\d\d)$/.exec(code) ?? [];
  return year ? `${month}-${day}-20${year}` : code.trim() || "—";
}
