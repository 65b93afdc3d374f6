/*
 * Checks what edits make of one or several frames: typed fields and bytes, bytes put in or taken
 * out, layers removed, and tunnels put around. An edit answers either its changes or a sentence
 * that says why there is none, and the tests ask for both. Where checksums matter, `framesOf`
 * first writes them as the view would, and the result is dissected again to read the values back.
 */
import { describe, expect, it } from "vitest";
import { wrapFrame } from "../../../main/protoframes/tunnels.ts";
import { ether, fromHex, ipv4, join, tcp, udp } from "../dissect/testing/frames.ts";
import { valueAt } from "../dissect/testing/look.ts";
import { crc32, dissect, fixChecksums } from "../dissect.ts";
import { removeHeader, stripTunnel } from "../headers.ts";
import { deleteBytes, type Edit, editLayers, insertByte, setBytes, typeField } from "./edits.ts";
import { nodeOf, shown } from "./testing.ts";
import { wrapAll } from "./wraps.ts";

/** The frames as the view leaves them while it keeps their checksums correct. */
function framesOf(edit: Edit | string): Uint8Array[] {
  if (typeof edit === "string") throw new Error(edit);
  return edit.changes.map(({ data, ...known }) => fixChecksums(data, known));
}

/**
 * With 42 bytes of Ethernet, IPv4 and UDP headers these are 60 and 92 long; 60 is the least that a
 * frame without preamble may have.
 */
const frame = udp(9000, new Uint8Array(18));
const longer = udp(9000, new Uint8Array(50));
const raw = (bytes: Uint8Array, preamble = "55555555555555d5") =>
  join(fromHex(preamble), bytes, [0, 0, 0, 0]);

describe("a field", () => {
  it("is typed in every frame, or in none", () => {
    const frames = shown([frame, longer]);
    const typed = framesOf(typeField(frames, nodeOf(frames, "ip/dst"), "192.0.2.1"));
    for (const bytes of typed) {
      expect(valueAt(dissect(bytes), "/ip/dst")).toBe("192.0.2.1");
      expect(valueAt(dissect(bytes), "/udp/checksum")).toMatch(/correct/);
    }
    // The field leaves out the closing d5, so it is two bytes long here and four below. The typed
    // pair fits only the first frame, and the misfit in the second refuses both.
    const [short] = shown([raw(frame, "5555d5")], 3);
    const [long] = shown([raw(frame, "55555555d5")], 5);
    const mixed = [short, long].filter((each) => each !== undefined);
    expect(typeField(mixed, nodeOf(mixed, "preamble/preamble"), "55 56")).toBe(
      "Frame 2: Type exactly 4 bytes in hexadecimal",
    );
  });

  it("has one value in all frames, also where a negative number is shown as bytes", () => {
    const ntp = (precision: number) => udp(123, [0x23, 2, 6, precision, ...new Uint8Array(44)]);
    // The first frame decides how the text is read. With 0 there, `20` is decimal; with e7, shown
    // as bytes, it is hexadecimal. Byte 45 is the fourth after 42 bytes of headers.
    for (const [precisions, value] of [
      [[0, 0xe7], 20],
      [[0xe7, 0], 0x20],
    ] as const) {
      const frames = shown(precisions.map(ntp));
      const typed = framesOf(typeField(frames, nodeOf(frames, "ntp/precision"), "20"));
      expect(typed.map((bytes) => bytes[45])).toEqual([value, value]);
    }
  });

  it("is typed by itself when the frame has another of its key", () => {
    // Two options of the same kind, with 1460 and 512. 1500 is 05dc and must land only in the
    // option picked. Byte 46 set to 70 gives the TCP header seven words: 20 bytes and these eight.
    const options = fromHex("0204 05b4 0204 0200");
    const segment = tcp(80, options).with(46, 0x70);
    const frames = shown([segment]);
    for (const [key, after] of [
      ["opt2", "020405dc02040200"],
      ["opt2#2", "020405b4020405dc"],
    ] as const) {
      const option = nodeOf(frames, `tcp/options/${key}`);
      const [typed = segment] = framesOf(typeField(frames, option, "1500"));
      expect(Buffer.from(typed.subarray(54)).toString("hex")).toBe(after);
    }
  });

  it("stays as typed when it is a checksum", () => {
    const frames = shown([frame]);
    const [typed] = framesOf(typeField(frames, nodeOf(frames, "ip/checksum"), "0x1234"));
    expect(valueAt(dissect(typed ?? frame), "/ip/checksum")).toMatch(/^0x1234 \[incorrect/);
  });

  it("that shows what others hold is typed nowhere", () => {
    const frames = shown([frame]);
    expect(typeField(frames, nodeOf(frames, "data"), "1")).toMatch(/edit its bytes on the right$/);
  });
});

describe("bytes", () => {
  it("are typed, and the checksums around them follow, but not what reads as one since", () => {
    // Byte 23 is the IPv4 protocol. As 6 it makes the payload read as TCP, and the bytes from 34
    // on must stay untouched although a checksum now seems to stand among them.
    const payload = ipv4(17, new Uint8Array(40).fill(7));
    const [typed] = framesOf(setBytes(shown([payload]), 23, [6]));
    expect(dissect(typed ?? frame)[2]?.key).toBe("tcp");
    expect(typed?.subarray(34)).toEqual(payload.subarray(34));
    expect(valueAt(dissect(typed ?? frame), "/ip/checksum")).toMatch(/correct/);
  });

  it("go in and out of every frame, down to the shortest that can be sent", () => {
    const [first, second] = framesOf(insertByte(shown([frame, longer]), 42));
    expect([first?.length, second?.length]).toEqual([61, 93]);
    const short = "A frame cannot be shorter than 60 bytes";
    expect(deleteBytes(shown([longer, frame]), 42, 42)).toBe(short);
    // Preamble 8, addresses 12 and FCS 4 make 24 bytes. Two may go, down to 22; a third is
    // refused.
    const runt = raw(frame.subarray(0, 12));
    expect(framesOf(deleteBytes(shown([runt], 8), 18, 19))[0]).toHaveLength(22);
    expect(deleteBytes(shown([runt], 8), 17, 19)).toBe(short.replace("60", "22"));
  });
});

describe("an operation on layers", () => {
  const tagged = join(frame.subarray(0, 12), fromHex("8100 0064"), frame.subarray(12));

  it("passes over the frames without the layer", () => {
    const edit = editLayers(shown([frame, tagged]), ({ bytes }) => removeHeader(bytes, "vlan"));
    expect(edit).toMatchObject({ changes: [{ place: 1, data: frame }] });
    expect(editLayers(shown([frame]), ({ bytes }) => removeHeader(bytes, "vlan"))).toBe(
      "No frame shown has that layer",
    );
  });

  it("changes no frame when one cannot take it", () => {
    // The first frame could be stripped, but the second answers an error other than `none`, which
    // ends the edit for both.
    const carried = Uint8Array.from(wrapFrame("vxlan", Buffer.from(frame)) ?? []);
    expect(editLayers(shown([carried, frame]), ({ bytes }) => stripTunnel(bytes))).toBe(
      "This frame is carried in no tunnel",
    );
    const longest = udp(9000, new Uint8Array(10_236 - 42));
    const grow = () => ({ data: join(longest, [0]) });
    expect(editLayers(shown([frame, longest]), grow)).toBe(
      "A frame cannot be longer than 10236 bytes",
    );
  });
});

describe("a tunnel", () => {
  const wrap = async (kind: string, bytes: Uint8Array) => wrapFrame(kind, Buffer.from(bytes));

  it("carries a raw frame between its preamble and an FCS of its own", async () => {
    const edit = await wrapAll(shown([raw(frame)], 8), "vxlan", wrap);
    const [data] = typeof edit === "string" ? [] : edit.changes.map((change) => change.data);
    const carried = data?.subarray(8, -4) ?? frame;
    expect(carried).toEqual(Uint8Array.from(wrapFrame("vxlan", Buffer.from(frame)) ?? []));
    // The CRC covers the wrapped frame without its preamble and stands last, low byte first.
    expect(Buffer.from(data ?? []).readUInt32LE((data?.length ?? 4) - 4)).toBe(
      crc32(carried, 0, carried.length),
    );
  });

  it("takes all frames or none", async () => {
    const arp = ether(0x0806, new Uint8Array(46));
    expect(await wrapAll(shown([frame, arp]), "ipip", wrap)).toMatch(
      /^IP in IP carries an IP packet/,
    );
    // MPLS passes over the ARP frame: only the first one is changed.
    const labelled = await wrapAll(shown([frame, arp]), "mpls", wrap);
    expect(labelled).toMatchObject({ changes: [{ place: 0 }] });
  });
});
