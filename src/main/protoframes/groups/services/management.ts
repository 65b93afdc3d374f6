import {
  ascii,
  CLIENT,
  cat,
  counted,
  IP,
  ip4b,
  layout,
  le32,
  overTcp,
  overUdp,
  ROUTER,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

/** The last byte makes the sum of all of them nothing. */
const zeroSum = (...bytes: readonly number[]): Buffer =>
  cat(bytes, [-bytes.reduce((sum, byte) => sum + byte, 0) & 0xff]);

/** Which logins the management controller takes of an operator. */
const ipmi = (): Buffer =>
  layout({
    version: 6,
    reserved: 0,
    noAnswer: 0xff,
    ipmi: 7,
    authentication: 0,
    sequence: u32(0),
    session: u32(0),
    message: counted(1, zeroSum(0x20, 0x06 << 2), zeroSum(0x81, 0, 0x38, 0x0e, 0x03)),
  });

/** It asks a responder to take measuring packets at a port for five seconds. */
const ipsla = (): Buffer =>
  layout({
    version: 1,
    reserved: 0,
    length: u16(52),
    sequence: u32(1),
    jitter: u16(4),
    jitterLength: u16(28),
    address: ip4b(IP.server),
    port: u16(16384),
    reserved2: u16(0),
    milliseconds: u32(5000),
    reserved3: Buffer.alloc(28),
  });

const zabbix = (item: string): Buffer =>
  cat(ascii("ZBXD"), [1], le32(item.length), le32(0), ascii(item));

export const MANAGEMENT: readonly Template[] = [
  {
    id: "syslog",
    name: "Syslog message",
    build: () =>
      udpFrame(
        CLIENT,
        ROUTER,
        51000,
        514,
        ascii("<134>1 2025-09-04T15:33:20Z generator link - - - Port A is up at 10 Gb/s"),
      ),
  },
  {
    id: "ipmi",
    name: "IPMI request over RMCP",
    build: () => overUdp(623, ipmi()),
  },
  { id: "ipsla", name: "IP SLA control request", build: () => overUdp(1967, ipsla()) },
  { id: "zabbix", name: "Zabbix agent request", build: () => overTcp(10050, zabbix("agent.ping")) },
];
