/** What is typed for several rows at once. */

import { expect, it, vi } from "vitest";
import { templatesAll } from "../../../../main/frames/catalogue.ts";
import { ether, tcp, udp } from "../../dissect/testing/frames.ts";
import { fillFrame, fixChecksums, formOf } from "../../dissect.ts";
import { cellValue, layersOf, resolvePath } from "../../fieldcols.ts";
import { randomCells, resizeCells, typeCells, typeField, typeGaps } from "./edits.ts";
import { readFrom } from "./gaps.ts";
import { CAPTURE_DELTAS, type GeneratorRow, type PacketGenState } from "./records.ts";
import type { Changes } from "./rows.ts";
import { pageOf, row } from "./testing.ts";

const QUERY = [0, 1, 1, 0, 0, 1, 0, 0, 0, 0, 0, 0, 1, 97, 0, 0, 1, 0, 1];
const [dns, arp, syn] = [udp(53, QUERY), ether(0x0806, new Uint8Array(46)), tcp(80, [])].map(
  (frame) => row(60, { data: fillFrame(frame) }),
) as [GeneratorRow, GeneratorRow, GeneratorRow];
const LIST = pageOf([dns, arp, syn, dns]);
const ALL = [0, 1, 2, 3];

/** A field in every row, once all checksums are known to be right. */
function values(edited: Changes | string, path: string): string[] | string {
  if (typeof edited === "string") return edited;
  return (edited.frames ?? []).map(({ data, preamble }) => {
    expect(fixChecksums(data, { raw: preamble })).toEqual(data);
    return cellValue(data, preamble, path);
  });
}

it("every row that has the field takes the text, or none does", () => {
  const typed = typeCells(LIST, ALL, "src", "10.9.8.7");
  expect(values(typed, "/ip/src")).toEqual(["10.9.8.7", "", "10.9.8.7", "10.9.8.7"]);
  expect(values(typeCells(LIST, ALL, "seq", "77"), "/tcp/seq")).toEqual(["", "", "77", ""]);
  const wrong = "A port is a whole number from 0 to 65535";
  expect(typeCells(LIST, [1, 2], "dport", "x")).toBe(`Row 3: ${wrong}`);
  expect(typeCells(LIST, [2], "dport", "x")).toBe(wrong);
});

it("any dissected field is typed, the lengths and checksums around it following", () => {
  const typed = typeField(LIST, ALL, "/dns/qname", "a.long.name.example.com", true);
  expect(values(typed, "/dns/qname")).toEqual([
    ...["a.long.name.example.com", "", "", "a.long.name.example.com"],
  ]);
  expect(values(typed, "/udp/len")).toEqual(["49", "", "", "49"]);
  expect(typeField(LIST, ALL, "/dns/qname", ".", true)).toContain("Row 1: Not a DNS name");
  const kept = typeField(LIST, [0], "/ip/ttl", "1", false) as PacketGenState;
  expect(cellValue(kept.frames[0]?.data ?? arp.data, 0, "/ip/checksum")).toMatch(/incorrect/);
});

it("a number typed for several rows is one value in all, as the box shows it", () => {
  const ntp = [0xe7, 0].map((precision) =>
    row(60, { data: udp(123, [0x23, 2, 6, precision, ...new Uint8Array(44)]) }),
  );
  const path = "/ntp/precision"; // a negative one is typed as bytes
  for (const [{ data }, value] of [
    [ntp[0] as GeneratorRow, "32"],
    [ntp[1] as GeneratorRow, "20"],
  ] as const) {
    const shown = resolvePath(layersOf(data), path) ?? undefined;
    expect(values(typeField(pageOf(ntp), [0, 1], path, "20", true, shown), path)).toEqual([
      ...[value, value],
    ]);
  }
});

it("random numbers differ from row to row", () => {
  const many = pageOf([arp, ...Array.from({ length: 20 }, () => syn)]);
  let count = 0;
  const twice = vi.spyOn(crypto, "getRandomValues").mockImplementation((words) => {
    (words as unknown as Uint32Array).forEach((_, at, all) => {
      all[at] = count++ >> 1;
    });
    return words;
  });
  for (const [column, path] of [
    ["ipid", "/ip/id"],
    ["seq", "/tcp/seq"],
  ] as const) {
    const [none, ...numbers] = values(randomCells(many, [...many.frames.keys()], column), path);
    expect([none, new Set(numbers).size]).toEqual(["", 20]);
  }
  twice.mockRestore();
});

it("a row too short to be framed by the unit becomes a raw one", () => {
  const modified = { ...dns, srcMode: 1, badFcs: true };
  const { frames } = resizeCells(pageOf([modified]), [0], "40", true) as PacketGenState;
  expect(frames[0]).toMatchObject({ preamble: 8, srcMode: 0, badFcs: false });
  expect(values({ frames }, "/ip/len")).toEqual(["26"]);
  expect(frames[0]?.data.length).toBe(52);
  expect(["ten", "9", "0x2800"].map((size) => resizeCells(LIST, [0], size, true))).toEqual([
    "Type a size in bytes",
    "A frame cannot be shorter than 10 bytes",
    "A frame cannot be longer than 10236 bytes",
  ]);
  expect(resizeCells(LIST, [0, 1], "9000", true)).toContain("would take 18128 bytes of the 16384");
  const full = pageOf([row(9000), row(9000)]); // as a list is whose rows were ticked again
  expect(resizeCells(full, [0], "8000", true)).toMatchObject({ frames: [{}, {}] });
  expect(resizeCells(full, [0], "9010", true)).toContain("would take 18016 bytes");
});

it("fragments that are edited together end in right trailers, of the kinds they were", () => {
  const template = templatesAll().find(({ id }) => id === "mp-frag3");
  const fragments = (template?.rows ?? []).map(({ data, preamble = 0 }) =>
    row(60, { data: Uint8Array.from(data), preamble }),
  );
  const page = pageOf(fragments);
  const edits = [
    resizeCells(page, [0], "200", true),
    resizeCells(page, [0, 1, 2], "120", true),
    typeField(page, [0], "/ip/dst", "10.9.8.7", true),
  ];
  for (const edited of edits) {
    const { frames } = edited as PacketGenState;
    const trailers = frames.map(({ data }, place) => {
      const form = formOf(frames, place);
      return resolvePath(layersOf(data, form.raw, form), "/fcs/fcs");
    });
    expect(trailers.map((fcs) => `${fcs?.name} ${fcs?.value?.slice(10)}`)).toEqual([
      ...["mCRC  [correct]", "mCRC  [correct]", "FCS  [correct]"],
    ]);
  }
});

it("a gap typed for a row ends the list's fixed gap", () => {
  expect(typeGaps(LIST, [1], "gap", "2 ms")).toMatchObject({
    gapMode: CAPTURE_DELTAS,
    frames: [{ gapWords: 0 }, { gapWords: 312_500 }, {}, {}],
  });
  expect(typeGaps(LIST, [1], "gap", "1 ns")).toMatchObject({
    frames: [{}, { gapWords: 1 }, {}, {}],
  });
  const most = pageOf([row(60, { gapMaxWords: 5 })]);
  for (const text of ["soon", "5 m", "2 min", "-1"]) {
    expect([typeGaps(LIST, [1], "gap", text), typeGaps(most, [0], "gapmax", text)]).toEqual([
      {},
      {},
    ]);
  }
  for (const text of ["", "0", "0 ms"]) {
    expect(typeGaps(most, [0], "gapmax", text)).toEqual({ frames: [row(60)] });
  }
});

it("a gap that the capture told is read anew from another start, a typed one is not", () => {
  const frames = [row(60, { gapWords: 146 }), row(60, { tsNs: 1000n })];
  const page = pageOf(frames, [], { gapMode: CAPTURE_DELTAS });
  expect(readFrom(page, 0, true)).toEqual({ sfd: true, gapWords: 156 });
  const typed = { ...page, frames: [row(60, { gapWords: 99 }), ...frames.slice(1)] };
  expect(readFrom(typed, 0, true)).toEqual({ sfd: true, gapWords: 99 });
});
