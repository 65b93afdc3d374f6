import { cat, conversation, crcModbus, le16, overTcp, type Template, u16 } from "../../prim.ts";

const UNIT = 1;
const READ_HOLDING = 3;

const modbusTcp = (...message: readonly Buffer[]): Buffer => {
  const content = cat([UNIT], ...message);
  return cat(u16(1), u16(0), u16(content.length), content);
};

const READ_TEN = cat([READ_HOLDING], u16(0), u16(10));
const TEN_REGISTERS = cat(
  [READ_HOLDING, 20],
  ...Array.from({ length: 10 }, (_, register) => u16(100 + register)),
);

const modbusRtu = (): Buffer => {
  const message = cat([UNIT], READ_TEN);
  return cat(message, le16(crcModbus(message, 0, message.length)));
};

export const MODBUS: readonly Template[] = [
  {
    id: "modbus",
    name: "Modbus/TCP read of ten registers",
    build: () => overTcp(502, modbusTcp(READ_TEN)),
  },
  {
    id: "modbus-answer",
    name: "Modbus/TCP answer with ten registers",
    build: () => conversation(49153, 502).seg(false, "PA", modbusTcp(TEN_REGISTERS)),
  },
  { id: "modbus-rtu", name: "Modbus RTU over TCP", build: () => overTcp(1502, modbusRtu()) },
];
