/** The headers that can be put into a frame, as they go in. The menus offer them in this order. */

/** Tags, each behind the type that names it. */
export const TAG = {
  vlan: [0x81, 0x00, 0x00, 0x64],
  qinq: [0x88, 0xa8, 0x00, 0xc8],
  vlan9100: [0x91, 0x00, 0x01, 0x2c],
  rtag: [0xf1, 0xc1, 0x00, 0x00, 0x00, 0x01],
};

/** Label 1000. The last entry of a stack says that it is. */
export const MPLS = (bottom: boolean) => [0x00, 0x3e, bottom ? 0x81 : 0x80, 0x40];

export const IP4OPT = { ip4ra: [0x94, 0x04, 0x00, 0x00] };

/** IPv6 extension headers: the number that names each, and its bytes, which name what follows. */
export const EXT6 = {
  ip6hbh: { type: 0, bytes: (next: number) => [next, 0, 1, 4, 0, 0, 0, 0] },
  ip6rt: { type: 43, bytes: (next: number) => [next, 0, 0, 0, 0, 0, 0, 0] },
  ip6frag: { type: 44, bytes: (next: number) => [next, 0, 0, 0, 0, 0, 0x12, 0x34] },
  ip6dst: { type: 60, bytes: (next: number) => [next, 0, 1, 4, 0, 0, 0, 0] },
};

/** With the no-operations that align them. */
export const TCPOPT = {
  tcpmss: [2, 4, 0x05, 0xb4],
  tcpsack: [1, 1, 4, 2],
  tcpts: [1, 1, 8, 10, 0, 0, 0, 1, 0, 0, 0, 0],
  tcpws: [1, 3, 3, 7],
};

export type HeaderKind =
  "mpls" | keyof typeof TAG | keyof typeof IP4OPT | keyof typeof EXT6 | keyof typeof TCPOPT;

/** A table's own names. */
export const kindsOf = <Kind extends HeaderKind>(table: Readonly<Record<Kind, unknown>>): Kind[] =>
  Object.keys(table) as Kind[];
