import {
  type Bytes,
  ber,
  berInt,
  berText,
  CLIENT,
  oid,
  ROUTER,
  type Template,
  udpFrame,
} from "../../prim.ts";

const SEQUENCE = 0x30;
const NULL = ber(0x05);
const GET = 0xa0;
const TRAP = 0xa7;
const COUNT = 0x43;

const SYSTEM_NAME = oid("1.3.6.1.2.1.1.5.0");
const UPTIME = oid("1.3.6.1.2.1.1.3.0");
const TRAP_NAME = oid("1.3.6.1.6.3.1.1.4.1.0");
const LINK_DOWN = oid("1.3.6.1.6.3.1.1.5.3");
const INTERFACE = oid("1.3.6.1.2.1.2.2.1.1.1");

/** A request or notification without an error, on pairs of a name and a value. */
const pdu = (kind: number, pairs: readonly (readonly [name: Buffer, value: Buffer])[]): Buffer =>
  ber(
    kind,
    berInt(0x4b56),
    berInt(0),
    berInt(0),
    ber(SEQUENCE, ...pairs.map((pair) => ber(SEQUENCE, ...pair))),
  );

const version2 = (content: Bytes): Buffer => ber(SEQUENCE, berInt(1), berText("public"), content);

const get = (): Buffer =>
  version2(
    pdu(GET, [
      [SYSTEM_NAME, NULL],
      [UPTIME, NULL],
    ]),
  );

const trap = (): Buffer =>
  version2(
    pdu(TRAP, [
      [UPTIME, berInt(123456, COUNT)],
      [TRAP_NAME, LINK_DOWN],
      [INTERFACE, berInt(1)],
    ]),
  );

/** Without a name it gets no more than the name of the agent's engine, by which all else begins. */
function discovery(): Buffer {
  const nobody = berText("");
  const security = ber(SEQUENCE, nobody, berInt(0), berInt(0), nobody, nobody, nobody);
  const reportable = ber(0x04, [4]);
  return ber(
    SEQUENCE,
    berInt(3),
    ber(SEQUENCE, berInt(0x4b56), berInt(65507), reportable, berInt(3)),
    ber(0x04, security),
    ber(SEQUENCE, nobody, nobody, pdu(GET, [])),
  );
}

const toAgent = (message: Buffer): Buffer => udpFrame(CLIENT, ROUTER, 49152, 161, message);

export const SNMP: readonly Template[] = [
  { id: "snmp", name: "SNMPv2c get", build: () => toAgent(get()) },
  {
    id: "snmp-trap",
    name: "SNMPv2c trap, link down",
    build: () => udpFrame(CLIENT, ROUTER, 49152, 162, trap()),
  },
  { id: "snmp3", name: "SNMPv3 engine discovery", build: () => toAgent(discovery()) },
];
