import { expect, it } from "vitest";
import type { PortSpeed } from "../../../../core/shared/unitrecords.ts";
import { type Ability, ADVERTISE, applyOne } from "./advertise.ts";

const ALL = "Autonegotiation _1000_FullDuplex _100_FullDuplex _100_HalfDuplex _10_FullDuplex";
const PAUSE = "SymmetricPause AsymmetricPause";

const port = (on: string) =>
  Object.fromEntries(
    ADVERTISE.map(([key]) => [key, on.split(" ").includes(key) ? 1 : 0]),
  ) as unknown as PortSpeed;
const offers = (speed: PortSpeed) => ADVERTISE.flatMap(([key]) => (speed[key] === 1 ? key : []));

it.each<[was: string, key: Ability, on: boolean, is: string]>([
  // forced to the best speed that it offered, or to the best there is
  [`${ALL} ${PAUSE}`, "Autonegotiation", false, `_100_FullDuplex ${PAUSE}`],
  ["Autonegotiation _10_HalfDuplex", "Autonegotiation", false, "_10_HalfDuplex"],
  ["Autonegotiation _1000_FullDuplex", "Autonegotiation", false, "_100_FullDuplex"],
  // a forced port has one speed, whatever is clicked
  ["_100_FullDuplex", "_10_HalfDuplex", true, "_10_HalfDuplex"],
  ["_10_HalfDuplex", "_10_HalfDuplex", false, "_10_HalfDuplex"],
  ["_10_HalfDuplex", "SymmetricPause", true, "_10_HalfDuplex SymmetricPause"],
  // negotiating, it offers everything anew, and each by itself from then on
  ["_10_HalfDuplex PreferMaster", "Autonegotiation", true, `${ALL} _10_HalfDuplex PreferMaster`],
  [ALL, "_100_FullDuplex", false, ALL.replace("_100_FullDuplex ", "")],
])("%s, then %s %s: %s", (was, key, on, is) => {
  const speed = port(was);
  applyOne(speed, key, on);
  expect(offers(speed)).toEqual(is.split(" "));
});
