/*
 * Runs each header that the menus offer through a whole round trip, for sample frames in every
 * carrier. insertAll inserts the header, repairs the checksums, removes the header again and
 * compares with the start, noting faults as text instead of stopping. The lengthened frames then
 * go to complaintsOf in one batch with their sources, and only complaints that a source didn't
 * have already count. Both kinds of fault must end up as an empty list, so a failure names every
 * bad combination at once.
 */
import { describe, expect, it } from "vitest";
import { CARRIERS, type Carrier, isCounted } from "../dissect/testing/carriers.ts";
import { complaintsOf } from "../dissect/testing/pdml.ts";
import { samplesOf } from "../dissect/testing/samples.ts";
import { dissect, fixChecksums } from "../dissect.ts";
import { type HeaderKind, headerChoices, insertHeader, removeHeader } from "../headers.ts";
import { TAG } from "./bytes.ts";

/** A frame with one header more. */
interface Made {
  readonly what: string;
  /** Place of the frame that it was made from. */
  readonly source: number;
  readonly frame: Uint8Array;
}

/** In front of these a ring's or a network's count of the frame may start. */
const isLink = (kind: HeaderKind) => kind in TAG || kind === "mpls";

/** Puts in every header that the menus offer for a frame, and takes each out again. */
function insertAll(name: string, source: number, frame: Uint8Array, carrier: Carrier) {
  const layers = dissect(frame);
  // What comes back has had its checksums repaired, so it is compared with the source after the
  // same repair.
  const right = fixChecksums(frame);
  const made: Made[] = [];
  const faults: string[] = [];

  function insert(kind: HeaderKind, key: string, where: "before" | "after"): void {
    const what = `${name}: ${kind} ${where} ${key}`;
    const edit = insertHeader(frame, kind, { key, where });
    if ("error" in edit) {
      faults.push(`${what}: ${edit.error}`);
      return;
    }
    const longer = fixChecksums(edit.data);
    made.push({ what, source, frame: longer });
    if (!isLink(kind) && !isCounted(carrier, longer)) faults.push(`${what}: the size is wrong`);
    // A focus such as "/vlan/vid" splits into "", "vlan" and "vid", so the second piece is the new
    // header's key. Without one nothing is removed, and the comparison is between equal frames.
    const newKey = edit.focus?.split("/")[1];
    const back = newKey ? removeHeader(longer, newKey) : { data: frame };
    // When the removal is refused, the longer frame stands in and is compared with the source.
    const shorter = "data" in back ? fixChecksums(back.data) : longer;
    // Bytes beyond the source's end are compared with 0, so that filling doesn't count as a
    // difference.
    if (shorter.some((byte, i) => byte !== (right[i] ?? 0))) {
      faults.push(`${what}: it does not come out again`);
    }
  }

  for (const { key } of layers) {
    const { before, after } = headerChoices(layers, key);
    for (const kind of before) insert(kind, key, "before");
    for (const kind of after) insert(kind, key, "after");
  }
  return { made, faults };
}

/**
 * Other remarks, about the content of a header for instance, don't count here.
 */
const IS_FAULT = /malformed|length|size|checksum|short|trunc|exceed/i;

describe("every header that is offered goes into every frame, and out again", () => {
  it.each(Object.entries(CARRIERS))("%s", async (_, carrier) => {
    const family = await samplesOf("core");
    const sources = family.samples.map(({ frame }) => carrier.wrap(frame));
    const all = family.samples.map(({ name }, place) =>
      insertAll(name, place, sources[place] as Uint8Array, carrier),
    );
    const made = all.flatMap((each) => each.made);
    // The order matters: sources come first, so the complaints about made frame `place` are found
    // at `sources.length + place`.
    const frames = [...sources, ...made.map(({ frame }) => frame)];
    const complaints = await complaintsOf(frames, [family]);
    const judged = made.flatMap(({ what, source }, place) => {
      const known = complaints[source] ?? [];
      const now = complaints[sources.length + place] ?? [];
      return now
        .filter((text) => !known.includes(text) && IS_FAULT.test(text))
        .map((text) => `${what}: ${text}`);
    });
    // If the menus offered next to nothing, there would be no faults either and the test would
    // pass empty.
    expect(made.length).toBeGreaterThan(100);
    expect([...all.flatMap(({ faults }) => faults), ...judged]).toEqual([]);
  });
});
