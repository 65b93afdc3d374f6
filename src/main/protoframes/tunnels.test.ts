import { describe, expect, it } from "vitest";
import { arpRequest } from "./arp.ts";
import { cat, fill, hex, u16 } from "./bytes.ts";
import { CLIENT, ipFrame } from "./hosts.ts";
import { eth, ip4, ip6, pad60 } from "./layers.ts";
import { IP, MAC, V6 } from "./plan.ts";
import { wrapFrame } from "./tunnels.ts";

const header = (type: number, tags?: Parameters<typeof eth>[3]) =>
  eth(MAC.server, MAC.client, type, tags);

describe("a frame in a tunnel", () => {
  it("comes whole after the headers of its tunnel", () => {
    const frame = fill(60, 1);
    const added = { vxlan: 50, geneve: 50, gre: 38, erspan2: 50, erspan3: 54 };
    for (const [kind, length] of Object.entries(added)) {
      expect(wrapFrame(kind, frame)?.subarray(length)).toEqual(frame);
    }
    expect(wrapFrame("gre", fill(20, 1))).toHaveLength(60);
  });

  it("gives its IP packet alone to IP in IP, without padding and behind its tags", () => {
    const packet = ip4(IP.client, IP.server, 17, fill(8, 1));
    const padded = pad60(cat(header(0x0800, [{ vid: 5 }]), packet));
    const wrapped = wrapFrame("ipip", padded);
    expect(wrapped?.subarray(0, 18)).toEqual(header(0x0800, [{ vid: 5 }]));
    expect(wrapped?.[18 + 9]).toBe(4);
    expect(wrapped?.readUInt16BE(18 + 2)).toBe(20 + 28);
    expect(wrapped?.subarray(38, 38 + 28)).toEqual(packet);
  });

  it("says which IP it carries", () => {
    const frame = cat(header(0x86dd), ip6(V6.client, V6.server, 17, fill(8, 1)));
    expect(wrapFrame("ipip", frame)?.[23]).toBe(41);
    expect(wrapFrame("greip", frame)?.subarray(34, 38)).toEqual(hex("0000 86DD"));
  });

  it("is refused where it cannot be", () => {
    const empty = cat(header(0x0800), hex("4500"), u16(0), Buffer.alloc(40));
    for (const frame of [arpRequest(), header(0x0800), Buffer.alloc(0), empty]) {
      expect([wrapFrame("ipip", frame), wrapFrame("greip", frame)]).toEqual([null, null]);
    }
    expect(wrapFrame("mpls", ipFrame(CLIENT, CLIENT, 17, []))).toBeNull();
  });
});
