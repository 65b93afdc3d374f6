import {
  type Bytes,
  CLIENT,
  hex,
  ip4b,
  layout,
  listeners,
  overUdp,
  type Template,
  u16,
  u32,
  udpFrame,
} from "../../prim.ts";

const REQUEST = 0;
const NOTIFICATION = 2;

const someip = (service: number, method: number, type: number, payload: Bytes): Buffer =>
  layout({
    service: u16(service),
    method: u16(method),
    length: u32(8 + payload.length),
    client: u16(type === REQUEST ? 1 : 0),
    session: u16(1),
    protocol: 1,
    interface: 1,
    type,
    ok: 0,
    payload,
  });

const PORT = 30501;
const DISCOVERY_PORT = 30490;
const SERVICE = 0x1234;
const SPEED = u32(50);

/** Instance 1 of the service can be had here, for as long as the car is on. */
const offer = (): Buffer => {
  const entry = layout({
    offer: 1,
    firstOptions: 0,
    secondOptions: 0,
    optionCounts: 0x10,
    service: u16(SERVICE),
    instance: u16(1),
    version: 1,
    lifetime: hex("FFFFFF"),
    minor: u32(0),
  });
  const endpoint = layout({
    length: u16(9),
    ipv4: 4,
    reserved: 0,
    address: ip4b(CLIENT.ip),
    reserved2: 0,
    udp: 17,
    port: u16(PORT),
  });
  return layout({
    rebootedAndUnicast: 0xc0,
    reserved: [0, 0, 0],
    entriesLength: u32(entry.length),
    entry,
    optionsLength: u32(endpoint.length),
    endpoint,
  });
};

export const SOME_IP: readonly Template[] = [
  {
    id: "someip",
    name: "SOME/IP request",
    build: () => overUdp(PORT, someip(SERVICE, 1, REQUEST, [])),
  },
  {
    id: "someip-event",
    name: "SOME/IP event",
    build: () => overUdp(PORT, someip(SERVICE, 0x8001, NOTIFICATION, SPEED), PORT),
  },
  {
    id: "someip-sd",
    name: "SOME/IP-SD offer of a service",
    build: () =>
      udpFrame(
        CLIENT,
        listeners("224.244.224.245"),
        DISCOVERY_PORT,
        DISCOVERY_PORT,
        someip(0xffff, 0x8100, NOTIFICATION, offer()),
      ),
  },
];
