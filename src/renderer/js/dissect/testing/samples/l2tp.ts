/*
 * Two L2TPv3 packets in IP protocol 115, a session with an Ethernet frame and a control message,
 * which session id 0 marks.
 */
import { ether, fromHex, ipv4, join } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/**
 * A session packet doesn't tell its cookie's size or what it carries, so decodeAs and prefs tell
 * tshark: 4 bytes (01020304), no sublayer, then Ethernet.
 */
export const samples: FamilySamples = {
  decodeAs: ["l2tp.pw_type==0,eth"],
  prefs: ["l2tp.cookie_size:4 Byte Cookie", "l2tp.l2_specific:None"],
  samples: [
    {
      name: "L2TPv3 session with an Ethernet frame",
      frame: ipv4(
        115,
        join(fromHex("00000005 01020304"), ether(0x9000, fromHex("0000 0100 0700 aabb"))),
      ),
      layers: ["l2tp", "eth#2", "loop"],
    },
    {
      name: "L2TPv3 control message",
      frame: ipv4(115, fromHex("00000000 c803 0014 00000001 0000 0000 8008 0000 0000 0006")),
      layers: ["l2tp"],
    },
  ],
};
