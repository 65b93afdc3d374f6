import {
  type Bytes,
  ber,
  berInt,
  cat,
  cotpData,
  counted,
  hex,
  layout,
  oid,
  overTcp,
  type Template,
  u16,
  u32,
} from "../../prim.ts";

const SEQUENCE = 0x30;
const BASIC_ENCODING = oid("2.1.1");
const ASSOCIATION = 1;
const MMS = 3;

/** The client's limits, and the version and services of MMS that it knows. */
const initiate = (): Buffer =>
  ber(
    0xa8,
    layout({
      bytes: berInt(65000, 0x80),
      callsOut: berInt(5, 0x81),
      callsIn: berInt(5, 0x82),
      nesting: berInt(10, 0x83),
      details: ber(
        0xa4,
        layout({
          version: berInt(1, 0x80),
          parameters: ber(0x81, hex("05 F100")),
          services: ber(0x82, hex("03 EE1C00000408000079EF18")),
        }),
      ),
    }),
  );

/** Both sides are named by their applications, and MMS comes along as user data. */
const associate = (): Buffer =>
  ber(
    0x60,
    layout({
      context: ber(0xa1, oid("1.0.9506.2.3")),
      called: ber(0xa2, oid("1.1.1.999.1")),
      calledEntity: ber(0xa3, berInt(12)),
      calling: ber(0xa6, oid("1.1.1.999")),
      callingEntity: ber(0xa7, berInt(12)),
      userData: ber(0xbe, ber(0x28, berInt(MMS), ber(0xa0, initiate()))),
    }),
  );

/** What may be spoken, and the number that each of it gets. */
const context = (id: number, name: string): Buffer =>
  ber(SEQUENCE, berInt(id), oid(name), ber(SEQUENCE, BASIC_ENCODING));

const present = (): Buffer =>
  ber(
    0x31,
    layout({
      normalMode: ber(0xa0, berInt(1, 0x80)),
      parameters: ber(
        0xa2,
        layout({
          calling: ber(0x81, u32(1)),
          called: ber(0x82, u32(1)),
          contexts: ber(0xa4, context(ASSOCIATION, "2.2.1.0.1"), context(MMS, "1.0.9506.2.1")),
          userData: ber(0x61, ber(SEQUENCE, berInt(ASSOCIATION), ber(0xa0, associate()))),
        }),
      ),
    }),
  );

const parameter = (code: number, ...value: readonly Bytes[]): Buffer =>
  cat([code], counted(1, ...value));

const session = (): Buffer =>
  parameter(
    0x0d,
    layout({
      optionsAndVersion: parameter(5, parameter(0x13, [0]), parameter(0x16, [2])),
      bothWays: parameter(0x14, u16(2)),
      calling: parameter(0x33, u16(1)),
      called: parameter(0x34, u16(1)),
      userData: parameter(0xc1, present()),
    }),
  );

export const SUBSTATION_CLIENT: readonly Template[] = [
  {
    id: "mms",
    name: "MMS initiate request (IEC 61850)",
    build: () => overTcp(20001, cotpData(session())),
  },
];
