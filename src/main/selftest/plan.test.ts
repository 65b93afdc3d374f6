/*
 * Checks which tests a unit is given and in what order, without running one. A made-up unit,
 * described by its build information, capability bits and modules, goes through the real speed and
 * plan builders, and the resulting ids are joined into one string. Comparing whole strings catches
 * a missing test, an extra one and a changed order alike.
 */
import { expect, it } from "vitest";
import { CAPABILITY } from "../../core/shared/capability.ts";
import type { Rate } from "../../core/shared/modulerate.ts";
import type { SelfTest } from "./engine.ts";
import { planOf } from "./plan.ts";
import { buildSpeeds } from "./speed.ts";

const { dualPorts, gps, speedControl, phyVSC8502, cableDiag } = CAPABILITY;

/** The plan of a unit that says this of itself. */
function planned(
  info: { tenG: boolean; fpga: number; fpgaKind?: "capture" | "generator" },
  capabilities: number,
  canGenerate = false,
  modules: readonly Rate[] = [],
): string {
  const caps = BigInt(capabilities);
  const speeds = buildSpeeds(info, caps, modules);
  // Filled in just as far as planning needs, hence the cast. If planning comes to read another
  // field of the unit, it finds undefined here and the type checker does not complain.
  const unit = { caps, canGenerate, speeds, entry: { info }, options: {} };
  return planOf(unit as unknown as SelfTest)
    .map(({ id }) => id)
    .join(" ");
}

const SFP = { tenG: true, fpga: 465 };
const COPPER = { tenG: false, fpga: 340 };

it("a unit is put through what it can do, and fails for nothing that it lacks", () => {
  const sent =
    "link@10G traffic-ab@10G traffic-ba@10G link@1G traffic-ab@1G traffic-ba@1G top-speed maxframe frames-small frames-prbs frames-jumbo frames-jumbo-mixed armed-late bandwidth gps";
  expect(planned(SFP, dualPorts | gps, true)).toBe(`identity loopback xadc clock pcs ${sent}`);
  // The generator firmware has no burst detector, with which the clock is read.
  const generator = { tenG: true, fpga: 496, fpgaKind: "generator" } as const;
  expect(planned(generator, dualPorts | gps, true)).toBe(`identity loopback xadc pcs ${sent}`);
  expect(planned({ tenG: true, fpga: 335 }, dualPorts)).toBe(
    "identity loopback link@10G link@1G traffic",
  );
  // With a 1 Gb/s module in one port, the 10 Gb/s round drops out and the rest of the plan stays.
  expect(planned({ tenG: true, fpga: 335 }, dualPorts, false, ["10g", "1g"])).toBe(
    "identity loopback link@1G traffic",
  );
  expect(planned(COPPER, dualPorts | speedControl | phyVSC8502)).toBe(
    "identity loopback link@1G phy-traffic@1G link@100M link-forced@100M phy-traffic@100M link@10M link-forced@10M phy-traffic@10M phy-capture",
  );
  // The single-pair PHY.
  expect(planned(COPPER, dualPorts | speedControl | cableDiag)).toBe(
    "identity loopback link@native traffic",
  );
});
