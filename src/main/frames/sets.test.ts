import { expect, it } from "vitest";
import { build, describeSets, modsFor, shape, stampsFor } from "./sets.ts";

const idsOf = (...choice: Parameters<typeof describeSets>) =>
  describeSets(...choice).map(({ id }) => id);

it("offers what fits the generator, links first", () => {
  const links = ["standard", "small", "prbs", "jumbo", "jumbo-mixed"];
  const protocols = "tls voip web tunnels tagged ptp infra ipv6 fragments tcpstorm".split(" ");
  expect(idsOf()).toEqual([...links, ...protocols]);
  expect(idsOf({ kind: "link" })).toEqual(links);
  expect(idsOf({ kind: "link", maxWire: 1518 })).toEqual(links.slice(0, 3));
});

it("says what the unit will count of a set", () => {
  expect(shape("jumbo")).toEqual({ frames: 2, wireBytes: 12288, undersize: 0, oversize: 2 });
  expect(shape("standard")).toEqual({ frames: 8, wireBytes: 4878, undersize: 0, oversize: 0 });
});

it("builds a conversation alike for every unit and round, each frame as long as described", () => {
  for (const { id, wire } of describeSets({ kind: "protocol" })) {
    const frames = build(id, { mac: null });
    expect(build(id, { mac: "00:11:22:33:44:55", round: 7 })).toEqual(frames);
    expect(frames?.map(({ length }) => length + 4)).toEqual(wire);
  }
});

it("counts what the generator spends on a frame into the pace", () => {
  expect(stampsFor("tagged")).toEqual([0, 50096, 100198, 150300, 200402, 250504, 300606]);
  expect(stampsFor("ptp")).toEqual([0, 100096, 160179, 300160262, 300360345]);
  const spans = describeSets().filter(({ id }) => id === "tagged" || id === "ptp");
  expect(spans.map(({ spanNs }) => spanNs)).toEqual([350708, 999360435]);
});

it("splits each answer where its length makes it end", () => {
  const wireOf = (id: string) => describeSets().find((set) => set.id === id)?.wire;
  expect(wireOf("web")?.slice(7, 9)).toEqual([1458, 1650]);
  expect(wireOf("tcpstorm")?.slice(8, 10)).toEqual([1518, 1340]);
});

it("draws the storm's client anew in both directions", () => {
  const frames = build("tcpstorm", { mac: null }) ?? [];
  const mods = modsFor("tcpstorm") ?? [];
  expect(mods).toHaveLength(frames.length);
  for (const [i, frame] of frames.entries()) {
    const fromClient = frame.subarray(26, 30).join(".") === "100.64.0.1";
    const drawn = fromClient ? ["srcMode", "sportMode"] : ["dstMode", "dportMode"];
    const random = Object.entries(mods[i] ?? {}).filter(([, mode]) => mode === 3);
    expect(random.map(([field]) => field).sort()).toEqual(drawn.sort());
  }
});

it("has nothing under an unknown name", () => {
  const answers = [build("none", { mac: null }), shape("none"), stampsFor("none"), modsFor("none")];
  expect(answers).toEqual([null, null, null, null]);
  expect([stampsFor("small"), modsFor("tls")]).toEqual([null, null]);
});
