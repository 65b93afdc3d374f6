import {
  ascii,
  type Bytes,
  cat,
  fill,
  IP,
  ip4b,
  layout,
  MAC,
  measured,
  overTcp,
  overUdp,
  type Template,
  u16,
  u32,
} from "../../prim.ts";

const attribute = (type: number, value: Bytes): Buffer => cat([type, 2 + value.length], value);

/** The password is hidden behind a secret that both sides would share. */
const radius = (): Buffer =>
  measured((length) =>
    layout({
      request: 1,
      id: 1,
      length: u16(length),
      authenticator: fill(16, 0x4ad),
      user: attribute(1, ascii("tester")),
      password: attribute(2, fill(16, 0x9a55)),
      address: attribute(4, ip4b(IP.client)),
      port: attribute(5, u32(1)),
      station: attribute(31, ascii(MAC.client.toString("hex").replace(/..(?=.)/g, "$&-"))),
    }),
  );

/** The start of a login, encrypted. */
const tacacs = (): Buffer =>
  layout({
    version: 0xc0,
    authentication: 1,
    sequence: 1,
    flags: 0,
    session: u32(0x4b56c0de),
    body: cat(u32(32), fill(32, 0x7ac)),
  });

export const LOGINS: readonly Template[] = [
  {
    id: "radius",
    name: "RADIUS access request",
    build: () => overUdp(1812, radius()),
  },
  { id: "tacacs", name: "TACACS+ authentication", build: () => overTcp(49, tacacs()) },
];
