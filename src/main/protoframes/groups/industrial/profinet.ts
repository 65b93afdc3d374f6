import {
  type Bytes,
  cat,
  eth,
  hex,
  layout,
  le16,
  le32,
  MAC,
  overUdp,
  pad60,
  type Template,
  tlv,
  u16,
  u32,
} from "../../prim.ts";

/** PROFINET's frames go before all others. */
const FIRST = [{ vid: 0, pcp: 6 }];

const profinet = (dst: Bytes, frameId: number, ...parts: readonly Bytes[]): Buffer =>
  pad60(cat(eth(dst, MAC.client, 0x8892, FIRST), u16(frameId), ...parts));

/** Every station is to say who it is. */
const identify = (): Buffer =>
  layout({
    service: 5,
    request: 0,
    transaction: u32(1),
    delay: u16(1),
    length: u16(4),
    everything: hex("FFFF 0000"),
  });

/** One cycle of 1 ms: 40 bytes of data and how good they are, and that the controller runs. */
const cyclic = (): Buffer =>
  cat(Buffer.alloc(39), [0x80], layout({ cycle: u16(0x0020), data: 0x35, transfer: 0 }));

/** Something is wrong with the device's first module. */
const alarm = (): Buffer => {
  const notification = layout({
    alarm: u16(1),
    length: u16(22),
    version: [1, 0],
    diagnosis: u16(1),
    api: u32(0),
    slot: u16(1),
    subslot: u16(1),
    module: u32(0x10),
    submodule: u32(0x11),
    state: u16(0x8000),
  });
  return layout({
    destination: u16(1),
    source: u16(1),
    data: 0x11,
    acknowledgeAtOnce: 0x11,
    sent: u16(0xffff),
    acknowledged: u16(0xfffe),
    length: u16(notification.length),
    notification,
  });
};

const delayRequest = (): Buffer =>
  layout({
    reserved: Buffer.alloc(12),
    sequence: u16(1),
    padding: u16(0),
    delay: u32(0),
    port: tlv(6, MAC.client),
    end: u16(0),
  });

const RELATION = hex("4B560000 0000 4000 8000 000000000001");
const IDENTITY = 0xaff0;
const MOST = 4096;

/** A call to a device's first instance; as usual on PCs, least significant byte first. */
const call = (operation: number, body: Buffer): Buffer =>
  layout({
    version: 4,
    request: 0,
    idempotent: 0x20,
    flags: 0,
    littleEndian: hex("10 00 00"),
    serialHigh: 0,
    device: hex("0000A0DE 976C D111 8271 0001 0001 0001"),
    interface: hex("0100A0DE 976C D111 8271 00A02442DF7D"),
    activity: RELATION,
    boot: le32(0),
    interfaceVersion: le32(1),
    sequence: le32(0),
    operation: le16(operation),
    hints: hex("FFFF FFFF"),
    length: le16(body.length),
    fragment: le16(0),
    authentication: 0,
    serialLow: 0,
    body,
  });

/** The name plate of the device: maker, order number, serial number and versions. */
const readIdentity = (): Buffer => {
  const request = layout({
    readRequest: u16(9),
    length: u16(60),
    version: [1, 0],
    sequence: u16(1),
    relation: RELATION,
    api: u32(0),
    slot: u16(0),
    subslot: u16(1),
    padding: u16(0),
    index: u16(IDENTITY),
    most: u32(MOST),
    targetAndPadding: Buffer.alloc(24),
  });
  const { length } = request;
  return cat(...[MOST, length, MOST, 0, length].map(le32), request);
};

const READ = 2;

export const PROFINET: readonly Template[] = [
  {
    id: "pn-dcp",
    name: "PN-DCP identify all",
    build: () => profinet(hex("01 0E CF 00 00 00"), 0xfefe, identify()),
  },
  {
    id: "pn-rt",
    name: "PROFINET RT cyclic data",
    build: () => profinet(MAC.server, 0x8001, cyclic()),
  },
  {
    id: "pn-alarm",
    name: "PROFINET alarm",
    build: () => profinet(MAC.server, 0xfc01, alarm()),
  },
  {
    id: "ptcp",
    name: "PTCP delay request",
    build: () => profinet(MAC.lldp, 0xff40, delayRequest()),
  },
  {
    id: "dcerpc",
    name: "PROFINET read of a device's identity (DCE/RPC)",
    build: () => overUdp(34964, call(READ, readIdentity())),
  },
];
