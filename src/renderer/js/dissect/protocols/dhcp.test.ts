import { describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, join, udp } from "../testing/frames.ts";

const dhcp = (options: string) =>
  dissect(udp(67, join([1, 1, 6], new Uint8Array(237), fromHex(options)))).at(-1);

describe("DHCP options", () => {
  it.each([
    ["00 35 01 01 ff", "(Discover)", ["opt1=Discover", "opt2="]],
    ["35 01 09 ff 0000", "Protocol", ["opt0=9", "opt1=", "data=2 bytes"]],
    ["03 04 c0000201 03 02 c000", "Protocol", ["opt0=192.0.2.1", "opt1=c000"]],
    ["0c 05 61 62", "Protocol", ["opt0=ab"]],
  ])("%s", (hex, ending, shown) => {
    const message = dhcp(hex);
    expect(message?.name.endsWith(ending)).toBe(true);
    expect(message?.children.slice(15).map(({ key, value }) => `${key}=${value}`)).toEqual(shown);
  });
});
