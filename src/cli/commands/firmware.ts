import { existsSync } from "node:fs";
import { startUpdate, updateProgress } from "../../core/flashwrite.ts";
import { RESULT } from "../../core/shared/results.ts";
import { wasRefused } from "../../main/capture/refusals.ts";
import * as capture from "../../main/capture.ts";
import { failed, report, unitLine, unitRecord } from "../answers.ts";
import { die, given, needYes, ranged, textOf } from "../args.ts";
import type { Answer, Call, Changes, Commands } from "../command.ts";
import { sleep, writeFlash } from "../ending.ts";
import { hex2, hex4 } from "../output.ts";
import { withPlainImage } from "../plainimage.ts";
import { pick, pickNamed, restart, type UnitDescription } from "../units.ts";

/** What an update writes, by its switch and by the library's kind. */
const IMAGES = [
  { option: "firmware", kind: 0, updated: "both", what: "Firmware" },
  { option: "sw", kind: 1, updated: "sw", what: "SW firmware" },
  { option: "hw", kind: 2, updated: "hw", what: "HW firmware" },
] as const;

const POLL_MS = 200;

const FAILURES = new Map<number, string>([
  [RESULT.CANNOT_OPEN_FILE, "cannot open the firmware file"],
  [RESULT.INVALID_FIRMWARE, "the firmware file is not valid (or not for this device model)"],
  [RESULT.NO_DEVICE, "the device went away"],
]);

async function update({ opts, say }: Call): Promise<Answer> {
  const images = IMAGES.flatMap((image) => {
    const file = textOf(opts, image.option);
    return file === undefined ? [] : [{ ...image, file }];
  });
  const [image] = images;
  if (image === undefined || images.length > 1) {
    return die(
      "give one of --firmware <update file>, --sw <SW firmware image> or --hw <HW firmware image>",
    );
  }
  const { file, kind, updated, what } = image;
  if (!existsSync(file)) return die(`cannot open ${file}`);

  const unit = await pickNamed(opts);
  const write = async (path: string) => {
    if (!(await startUpdate(unit.handle, path, kind))) {
      return "the device refused the firmware update (an update already running, or a file it does not take)";
    }
    say(
      `${unitLine(unit)}: ${what} update started. Do NOT unplug your device, do NOT interrupt the process.`,
    );
    say("If the process gets interrupted, do NOT unplug your device and try again.");
    return written(unit, (percent) => say(`Progress : ${percent}%  \r`));
  };
  const failure = await withPlainImage(file, (path) => writeFlash(() => write(path)));
  if (failure !== null) return failed(unit, failure);

  const restarted = given(opts, "restart") && (await restart(unit));
  const next = restarted
    ? "updated. The device is restarting on it."
    : given(opts, "restart")
      ? "updated, but the device refused the restart: unplug and replug it to run the new firmware."
      : "updated. Restart the device to run it: 'reset', or unplug and replug it.";
  return {
    record: { ...unitRecord(unit), updated, restarted },
    text: ["Progress : 100%  ", `${what} ${next}`],
  };
}

/** Follows the write to its end; why it failed, or null. */
async function written(
  unit: UnitDescription,
  progress: (percent: number) => void,
): Promise<string | null> {
  let now = updateProgress(unit.handle);
  while (now?.ret === RESULT.AGAIN) {
    progress(now.progress);
    await sleep(POLL_MS);
    now = updateProgress(unit.handle);
  }
  if (now?.ret === 0) return null;
  const why = now ? (FAILURES.get(now.ret) ?? `code ${now.ret}`) : "no answer";
  return `the firmware update failed: ${why}`;
}

const NONE_WAITING = "No Kelvane in the USB boot loader";

async function recovery({ words: [word = "status", image] }: Call): Promise<Answer> {
  const present = capture.recoveryPresent();
  const waiting = present === true;
  const driverMissing = present === "nodriver";
  if (word === "status") {
    const board = "A Kelvane is waiting in the USB boot loader";
    const text = waiting
      ? `${board} (blank or damaged SW firmware): recovery boot <image> starts one`
      : driverMissing
        ? `${board}, but its driver (Cypress CyUSB3) is not installed: reinstall the Kelvane software, then replug it`
        : NONE_WAITING;
    return { record: { waiting, driverMissing }, text: [text] };
  }
  if (word !== "boot") return die("recovery: status, or boot <image>");
  if (!image) return die("give the SW firmware image (or an update file)");
  if (!existsSync(image)) return die(`cannot open ${image}`);
  if (!waiting) return { record: { waiting }, text: [NONE_WAITING], failed: true };

  const code = await withPlainImage(image, capture.recoveryBoot);
  if (code !== 0) {
    return {
      record: { booted: false, code },
      text: [`Failed: the boot loader did not start ${image} (${code})`],
      failed: true,
    };
  }
  const flash = "(its flash is untouched - 'update --sw' writes it)";
  return {
    record: { booted: true },
    text: [`SW firmware started from RAM: the device enumerates as a Kelvane again ${flash}`],
  };
}

async function typerecord({ opts, words: [word = "show", value] }: Call): Promise<Answer> {
  if (word === "show") return typeRecord(await pick(opts));
  if (word !== "set") return die("typerecord: show, or set <0xNNNN> --yes");
  const example = "typerecord set 0xab12 --yes";
  const wanted = ranged(value, 0, 0xffff, `give the identifier, e.g. ${example}`);
  needYes(opts, "rewriting the device type record");
  const unit = await pickNamed(opts);
  return capture.typeRecordSet(unit.handle, wanted)
    ? typeRecord(unit, "Device type record written (it takes effect at the next boot)")
    : failed(unit, "the device refused the type record");
}

function typeRecord(unit: UnitDescription, ...lines: string[]): Answer {
  const family = capture.familyOf(unit.handle);
  const identifier = capture.identifier(unit.handle);
  const record = capture.typeRecordGet(unit.handle);
  const none = wasRefused() ? "not available" : "none";
  lines.push(`Device type : ${unit.type}`);
  if (family !== null) lines.push(`Family : 0x${hex2(family)}`);
  if (identifier !== null) lines.push(`Identifier : 0x${hex4(identifier)}`);
  lines.push(`Type record : ${record === null ? none : `0x${hex4(record)}`}`);
  return report(unit, lines, { type: unit.type, family, identifier, record });
}

export const commands: Commands = { update, recovery, typerecord };

export const changes: Changes = ["update", "recovery boot <image>", "typerecord set <identifier>"];
