import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { ether, fromHex, tcp, udp } from "../testing/frames.ts";
import { valueAt } from "../testing/look.ts";

const SMB2 = `00 000040 fe534d42 4000 0000 00000000 1000 0000 01000000 ${"00".repeat(44)}`;

it.each([
  [tcp(445, fromHex(SMB2)), "SMB2 (Server Message Block Protocol version 2), 16 Response"],
  [udp(5351, fromHex("02 81 0000")), "Port Control Protocol, MAP Response"],
  [ether(0x88cd, fromHex("81 03 00000000")), "SERCOS III V1.1, MDT1 telegram"],
  [ether(0x80e1, fromHex("02 01 04 01")), "Device Level Ring, Link_Status/Neighbor_Status"],
  [ether(0x8892, fromHex("ff01 0000")), "PROFINET PTCP, Announce"],
  [ether(0x8892, fromHex("ff21 0000")), "PROFINET PTCP, Sync / Follow-Up"],
  [ether(0x8892, fromHex("ff43 0000")), "PROFINET PTCP, Delay"],
  [ether(0x8892, fromHex("fe01 0000")), "PROFINET Alarm (low priority)"],
  [udp(102, fromHex("a2 18 80 16")), "IEC 61850-90-5 session, SV"],
])("%#: names the kind of message: %s", (frame, title) => {
  expect(dissect(frame).at(-1)?.name).toBe(title);
});

it("writes KNX addresses as their kind says, behind additional information too", () => {
  const tunnelled = (hex: string) => dissect(udp(3671, fromHex(hex)));
  const group = tunnelled("06 10 0420 0015 04 01 05 00 11 00 bc e0 1105 0a03 01 0081");
  expect(valueAt(group, "/cemi/src")).toBe("1.1.5");
  expect(valueAt(group, "/cemi/dst")).toBe("1/2/3");
  const single = tunnelled("06 10 0420 0018 04 01 05 00 29 03 010203 b0 60 1105 1106 01 0081");
  expect(valueAt(single, "/cemi/dst")).toBe("1.1.6");
});
