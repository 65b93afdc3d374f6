import { cat, cotpData, hex, layout, overTcp, type Template, tpkt, u16 } from "../../prim.ts";

/** Rack 0, slot 2, as a programming device calls a controller. */
const connect = (): Buffer =>
  tpkt(
    layout({
      length: 17,
      connect: 0xe0,
      destination: u16(0),
      source: u16(1),
      class: 0,
      size: hex("C0 01 0A"),
      caller: hex("C1 02 0100"),
      called: hex("C2 02 0102"),
    }),
  );

const s7 = (reference: number, parameter: Buffer): Buffer =>
  cotpData(
    layout({
      protocol: 0x32,
      job: 1,
      reserved: u16(0),
      reference: u16(reference),
      parameterLength: u16(parameter.length),
      dataLength: u16(0),
      parameter,
    }),
  );

/** One job at a time each way, of up to 480 bytes. */
const SETUP = cat([0xf0, 0], u16(1), u16(1), u16(480));

/** Ten bytes of data block 1, from its start; places are counted in bits. */
const READ_BLOCK = layout({
  read: 4,
  items: 1,
  specification: hex("12 0A 10"),
  bytes: 2,
  count: u16(10),
  block: u16(1),
  area: 0x84,
  place: [0, 0, 0],
});

export const S7: readonly Template[] = [
  { id: "cotp", name: "S7comm connection request (COTP)", build: () => overTcp(102, connect()) },
  { id: "s7-setup", name: "S7comm setup", build: () => overTcp(102, s7(1, SETUP), 49153) },
  {
    id: "s7-read",
    name: "S7comm read of a data block",
    build: () => overTcp(102, s7(2, READ_BLOCK), 49154),
  },
];
