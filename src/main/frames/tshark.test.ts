import { expect, it } from "vitest";
import { complaintsOf, type Named, tshark, unlikeTshark } from "../protoframes/testing/tshark.ts";
import { SETS as PROTOCOL_SETS } from "../protoframes.ts";
import { GROUP_OF } from "../protoframes_more.ts";
import { templatesAll } from "./catalogue.ts";

/** All conversations one after another, as a generator would send them. */
function conversations(): Named[] {
  let start = 0;
  return PROTOCOL_SETS.flatMap(({ id, build, stamps, spanNs }) => {
    const frames = build().map((data, i) => ({
      name: `${id} ${i + 1}`,
      data,
      at: start + (stamps[i] ?? 0),
    }));
    start += spanNs;
    return frames;
  });
}

/** The frames that the unit sends as any other; a capture has no place for what is raw. */
const single = (): Named[] =>
  templatesAll().flatMap(({ id, rows }) =>
    rows.filter(({ preamble }) => preamble === 0).map(({ data }) => ({ name: id, data })),
  );

it("every conversation is in step and reads the same to tshark and to us", async () => {
  const frames = conversations();
  expect(await complaintsOf(frames)).toEqual([]);
  expect(await unlikeTshark(frames)).toEqual([
    // A third of a TCP header is none to us.
    "fragments 8: eth,ip, tshark: eth,ip,tcp",
  ]);
});

it("the call carries one stream of sound without a gap", async () => {
  const streams = await tshark(conversations(), ["-q", "-z", "rtp,streams"]);
  expect(streams.split("\n").filter((line) => line.includes("0x"))).toEqual([
    expect.stringMatching(/ 0x1234ABCD +g711U +24 +0 \(0\.0%\) +20\.000 +20\.000 +20\.000 [ 0.]+$/),
  ]);
});

it("tshark has nothing against any template, and reads the plain ones as we do", async () => {
  const frames = single();
  expect(await complaintsOf(frames)).toEqual([
    // It takes the end of the last entry for a part of the padding.
    "lldp: Didn't find padding of zeros, and an undecoded trailer exists. There may be padding of non-zeros.",
    // It has not seen the connection begin.
    "mqtt-publish: Unknown version (missing the CONNECT packet?)",
    // These two are what they are for.
    'icmp-ttl: "Time To Live" only 1',
    "tcp-rst: Connection reset (RST)",
  ]);
  // Of those kept by group, a table says what they are.
  const plain = frames.filter(({ name }) => !GROUP_OF.has(name));
  expect(await unlikeTshark(plain)).toEqual([]);
});

it("a wrong sum and a lost segment would be found", async () => {
  const frames = conversations().filter(({ name }) => name !== "tls 6");
  frames[0]?.data.writeUInt8(1, 40);
  const complaints = (await complaintsOf(frames)).join("\n");
  expect(complaints).toMatch(/tls 1: Bad checksum/);
  expect(complaints).toMatch(/tls 7: .*segment/);
});
