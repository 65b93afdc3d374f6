import {
  ascii,
  type Bytes,
  cat,
  counted,
  layout,
  le16,
  le32,
  overTcp,
  type Template,
  tpkt,
  u16,
} from "../../prim.ts";

const COMMAND = 0xff;
const WILL = 0xfb;
const DO = 0xfd;
const ECHO = 1;
const GO_AHEAD_NOT_NEEDED = 3;
const TERMINAL_TYPE = 24;
const WINDOW_SIZE = 31;

const TELNET: readonly Bytes[] = [
  [COMMAND, DO, GO_AHEAD_NOT_NEEDED],
  [COMMAND, DO, ECHO],
  [COMMAND, WILL, TERMINAL_TYPE],
  [COMMAND, WILL, WINDOW_SIZE],
];

/** It can do TLS, and the login over it. */
const SECURITY = layout({ type: 1, flags: 0, length: le16(8), protocols: le32(3) });

const rdp = (): Buffer =>
  tpkt(counted(1, [0xe0], u16(0), u16(0), [0], ascii("Cookie: mstshash=tester\r\n"), SECURITY));

export const REMOTE_ACCESS: readonly Template[] = [
  {
    id: "ssh",
    name: "SSH version exchange",
    build: () => overTcp(22, ascii("SSH-2.0-Generator_1.0\r\n")),
  },
  { id: "telnet", name: "Telnet negotiation", build: () => overTcp(23, cat(...TELNET)) },
  { id: "rdp", name: "RDP connection request", build: () => overTcp(3389, rdp()) },
];
