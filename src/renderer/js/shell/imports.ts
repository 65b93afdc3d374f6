/** Frames that Wireshark hands over, on their way to a unit that can generate them. */

import { t } from "../i18n.ts";
import { pause } from "../pause.ts";
import type { DeviceRecord } from "../types.ts";
import { chooseDialog, notice, shortModel } from "../ui.ts";
import { listedUnit, shell } from "./state.ts";
import { generatorOf, selectDevice, showPage } from "./views.ts";

const TITLE = "Frames from Wireshark";
const LOOKS = 30;
const LOOK_MS = 500;

let importing = false;
let again = false;

/** One import at a time; what is announced meanwhile is taken after it. */
export async function importFromWireshark(): Promise<void> {
  again = true;
  if (importing) return;
  importing = true;
  try {
    while (again) {
      again = false;
      await importWaiting();
    }
  } finally {
    importing = false;
  }
}

async function importWaiting(): Promise<void> {
  const waiting = await kelvane.pktgenTakeImport();
  if (!waiting) return;
  if (!("frames" in waiting) || waiting.error || waiting.frames.length === 0) {
    await notice(TITLE, waiting.error || "The file Wireshark sent holds no Ethernet frame.");
    return;
  }
  const id = await findReceiver(waiting.frames.length);
  if (id === null) return;
  const page = generatorOf(id);
  if (!page) return;
  selectDevice(id);
  showPage(page);
  await (waiting.toPacketView ? page.importToPacketView(waiting) : page.importCapture(waiting));
}

/** Null when there is none, or none is wanted. */
async function findReceiver(frames: number): Promise<number | null> {
  const generators = await findGenerators();
  if (generators.length === 0) {
    await notice(
      TITLE,
      "No Kelvane is in generator mode. Switch a 10G to the generator firmware (Device page), then send the frames again.",
    );
    return null;
  }
  const id = await chooseUnit(generators, frames);
  const unplugged = id !== null && !listedUnit(id); // while the question was open
  return unplugged ? findReceiver(frames) : id;
}

/** The window may have been started for this import: its units are still to come. */
async function findGenerators(): Promise<readonly DeviceRecord[]> {
  for (let look = 0; look < LOOKS; look++) {
    const found = shell.devices.filter(({ fpgaKind }) => fpgaKind === "generator");
    if (found.length > 0) return found;
    await pause(LOOK_MS);
  }
  return [];
}

async function chooseUnit(units: readonly DeviceRecord[], frames: number): Promise<number | null> {
  const [only] = units;
  if (only && units.length === 1) return only.id;
  const onScreen = (unit: DeviceRecord) => Number(unit.id === shell.deviceId);
  const choices = units
    .toSorted((a, b) => onScreen(b) - onScreen(a))
    .map((unit) => ({
      label: `${shortModel(unit)} ${unit.alias ?? unit.mac ?? ""}`.trim(),
      value: unit.id,
    }));
  const body = t("{n} frame(s) from Wireshark. Which Kelvane should take them?", { n: frames });
  return chooseDialog({ title: TITLE, body, choices });
}
