import {
  ABILITIES,
  cat,
  counted,
  fill,
  hex,
  layout,
  overUdp,
  type Template,
  u16,
} from "../../prim.ts";

const VERSION = hex("FE FD");
const FIRST = Buffer.alloc(8);

const hello = (): Buffer =>
  layout({
    version: VERSION,
    random: fill(32, 0xd715),
    session: 0,
    // The server gives one before it does anything for a client that may not exist.
    cookie: 0,
    suites: counted(2, hex("C02B C02F CCA9")),
    compression: counted(1, [0]),
    extensions: counted(2, ...ABILITIES),
  });

/** The whole message in one piece. */
function handshake(): Buffer {
  const message = hello();
  const length = counted(3, message).subarray(0, 3);
  return cat([1], length, u16(0), [0, 0, 0], length, message);
}

export const DTLS: readonly Template[] = [
  {
    id: "dtls",
    name: "DTLS client hello",
    build: () => overUdp(4433, cat([22], VERSION, FIRST, counted(2, handshake()))),
  },
];
