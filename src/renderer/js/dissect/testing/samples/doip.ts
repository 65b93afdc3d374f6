/*
 * DoIP messages over UDP and TCP, four of them carrying UDS. diagnostic wraps UDS bytes in a DoIP
 * header and two logical addresses; a caller swaps the ports to make an answer.
 */
import { fromHex, join, tcp, udp } from "../frames.ts";
import type { FamilySamples } from "../samples.ts";

/** A diagnostic message that carries a UDS one. */
export const diagnostic = (text: string, port = 13400, from = 49152) => {
  const message = fromHex(text);
  // The length counts both 2-byte addresses and the message. Just its lowest byte is computed, so
  // a message may have at most 251 bytes; 22 f190 gives 4 + 3 = 7.
  return tcp(
    port,
    join(fromHex("02fd 8001 000000"), [4 + message.length], fromHex("0e80 1001"), message),
    from,
  );
};

/**
 * An answer's service has bit 0x40 set: 62 answers 22.
 */
const except = { "/uds/sid": "tshark leaves out the bit of a reply" };

export const samples: FamilySamples = {
  samples: [
    {
      name: "DoIP announcement",
      frame: udp(
        13400,
        join(
          fromHex("02fd 0004 00000021"),
          "WVWZZZ1JZXW000001",
          fromHex("1001 020000000001 020000000002 00 00"),
        ),
      ),
      layers: ["doip"],
    },
    {
      name: "DoIP routing activation",
      frame: tcp(13400, fromHex("02fd 0005 00000007 0e80 00 00000000")),
      layers: ["doip"],
    },
    {
      name: "UDS session",
      frame: diagnostic("10 83"),
      layers: ["doip", "uds"],
    },
    {
      name: "UDS read",
      frame: diagnostic("22 f190"),
      layers: ["doip", "uds"],
    },
    {
      name: "UDS answer",
      frame: diagnostic("62 f186 01", 49152, 13400),
      layers: ["doip", "uds"],
      except,
    },
    {
      name: "UDS refusal",
      frame: diagnostic("7f 22 31", 49152, 13400),
      layers: ["doip", "uds"],
      except,
    },
  ],
};
