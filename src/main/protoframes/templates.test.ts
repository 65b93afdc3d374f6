import { expect, it } from "vitest";
import { crc32 } from "../../core/shared/frame/crc32.ts";
import { cat, hex, le32 } from "./bytes.ts";
import { TEMPLATES } from "./templates.ts";

function rows(id: string): { data: Buffer; preamble: number }[] {
  const built = TEMPLATES.find((template) => template.id === id)?.build() ?? [];
  return Buffer.isBuffer(built) ? [{ data: built, preamble: 0 }] : [...built];
}

/** The length of each row, and of its preamble. */
const SIZES: Readonly<Record<string, readonly [number, number][]>> = {
  udp4: [[60, 0]],
  icmp4: [[98, 0]],
  udp6: [[80, 0]],
  icmp6: [[94, 0]],
  vlan: [[64, 0]],
  qinq: [[68, 0]],
  vxlan: [[110, 0]],
  erspan2: [[148, 0]],
  ipip: [[118, 0]],
  raw: [[60, 0]],
  "tsn-pcp-all": Array(8).fill([128, 0]),
  "tsn-rtag": [[66, 0]],
  "gptp-sync": [[60, 0]],
  "gptp-follow": [[90, 0]],
  "gptp-pdelay": [[68, 0]],
  "mp-express": [[140, 8]],
  "mp-preemptable": [[312, 8]],
  "mp-frag2": [
    [132, 8],
    [192, 8],
  ],
  "mp-frag3": [
    [140, 8],
    [140, 8],
    [156, 8],
  ],
  "mp-verify": [[72, 8]],
  "mp-respond": [[72, 8]],
  "raw-normal": [[72, 8]],
  "raw-runt": [[52, 8]],
  "raw-badfcs": [[72, 8]],
  "raw-shortpre": [[68, 4]],
  "raw-jumbo": [[9008, 8]],
};

it("gives every row the length it is known by", () => {
  const sizes = Object.keys(SIZES).map((id) => [
    id,
    rows(id).map(({ data, preamble }) => [data.length, preamble]),
  ]);
  expect(Object.fromEntries(sizes)).toEqual(SIZES);
});

it("interrupts a frame so that the far end can put it together", () => {
  const [first, second] = rows("mp-frag2").map(({ data }) => data);
  const whole = cat(first?.subarray(8, -4) ?? [], second?.subarray(8, -4) ?? []);
  expect(first?.subarray(-4)).toEqual(le32(crc32(whole, 0, 120) ^ 0xffff));
  expect(second?.subarray(0, 8)).toEqual(hex("555555555555 52 E6"));
  expect(second?.subarray(-4)).toEqual(le32(crc32(whole, 0, whole.length)));
});

it("spoils nothing but the checksum of the frame that has a bad one", () => {
  const [good, bad] = ["raw-normal", "raw-badfcs"].map((id) => rows(id)[0]?.data);
  expect(bad?.subarray(0, -4)).toEqual(good?.subarray(0, -4));
  expect(bad?.subarray(-4)).not.toEqual(good?.subarray(-4));
});
