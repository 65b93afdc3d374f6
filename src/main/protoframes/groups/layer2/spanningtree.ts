import {
  ascii,
  cat,
  ciscoSnap,
  hex,
  layout,
  llcFrame,
  MAC,
  type Template,
  u8,
  u16,
  u32,
} from "../../prim.ts";

const ALL_BRIDGES = hex("01 80 C2 00 00 00");
const BPDU = hex("42 42 03");

/** Times are counted in 256ths of a second. */
const seconds = (count: number): Buffer => u16(count * 256);

interface Bpdu {
  readonly version: number;
  readonly type: number;
  readonly flags: number;
  readonly vlan?: number;
}

/** A bridge takes itself for the root, as each one does when it starts. */
function bpdu({ version, type, flags, vlan = 0 }: Bpdu): Buffer {
  const bridge = cat(u16(0x8000 | vlan), MAC.router);
  return layout({
    protocol: u16(0),
    version,
    type,
    flags,
    root: bridge,
    rootCost: u32(0),
    bridge,
    port: u16(0x8001),
    age: seconds(0),
    maxAge: seconds(20),
    hello: seconds(2),
    forwardDelay: seconds(15),
  });
}

/** A designated port that forwards. */
const FORWARDING = 0x3c;
const AGREEMENT = 0x40;
/** What follows a BPDU for bridges that read version 1: nothing. */
const NO_VERSION_1 = u8(0);

/** Of a region that has all VLANs in one tree, as the standard gives it. */
const ONE_TREE = hex("AC36177F50283CD4B83821D8AB26DE62");

const mstp = (): Buffer =>
  layout({
    common: bpdu({ version: 3, type: 2, flags: FORWARDING | AGREEMENT }),
    version1Length: NO_VERSION_1,
    version3Length: u16(64),
    format: 0,
    region: ascii("region-1".padEnd(32, "\0")),
    revision: u16(1),
    digest: ONE_TREE,
    internalCost: u32(0),
    bridge: cat(u16(0x8000), MAC.router),
    hopsLeft: 20,
  });

const VLAN = 10;

const pvst = (): Buffer =>
  layout({
    common: bpdu({ version: 2, type: 2, flags: FORWARDING, vlan: VLAN }),
    version1Length: NO_VERSION_1,
    vlanType: u16(0),
    vlanLength: u16(2),
    vlan: u16(VLAN),
  });

const toBridges = (payload: Buffer): Buffer => llcFrame(ALL_BRIDGES, BPDU, payload);

export const SPANNING_TREE: readonly Template[] = [
  {
    id: "stp",
    name: "STP configuration BPDU",
    build: () => toBridges(bpdu({ version: 0, type: 0, flags: 0 })),
  },
  {
    id: "stp-tcn",
    name: "STP topology change notification",
    build: () => toBridges(hex("0000 00 80")),
  },
  {
    id: "rstp",
    name: "RSTP BPDU",
    build: () => toBridges(cat(bpdu({ version: 2, type: 2, flags: FORWARDING }), NO_VERSION_1)),
  },
  { id: "mstp", name: "MSTP BPDU", build: () => toBridges(mstp()) },
  {
    id: "pvst",
    name: "Rapid PVST+ BPDU of VLAN 10",
    build: () =>
      llcFrame(hex("01 00 0C CC CC CD"), ciscoSnap(0x010b), pvst(), [{ vid: VLAN, pcp: 7 }]),
  },
];
