/** The command line of the simulated units. */

import { parseArgs } from "node:util";
import { messageOf } from "../src/core/shared/failure.ts";
import { captureToDisk } from "./diskcapture.ts";
import { playCapture, saveSent } from "./framefiles.ts";
import { writeImages } from "./images.ts";
import {
  Refused,
  simAdd,
  simFail,
  simGet,
  simPlug,
  simSet,
  simUnits,
  simUnplug,
} from "./library.ts";
import { useScenario } from "./scenario.ts";

/**
 * One entry of the table below. The number of words is checked before run is called, and its
 * result is awaited, so it may be plain or async. It reports a failure by throwing.
 */
interface Command {
  usage: string;
  /** How many words it takes at least and at most. */
  words: [number, number];
  run(words: string[], options: Options): unknown;
}

/**
 * One set for the whole command line: parseArgs refuses an option that is not listed here, and a
 * command ignores those it does not read. Numbers arrive as text and are converted by the command.
 */
const OPTIONS = {
  seconds: { type: "string" },
  size: { type: "string" },
  files: { type: "string" },
  rate: { type: "string" },
  ring: { type: "boolean" },
  raw: { type: "boolean" },
  microburst: { type: "boolean" },
  loop: { type: "boolean" },
} as const;

/**
 * Derived from OPTIONS, so a new option is added only there. An option that was not given is
 * undefined.
 */
type Options = ReturnType<typeof parseArgs<{ options: typeof OPTIONS }>>["values"];

const print = (text: string) => process.stdout.write(`${text}\n`);

/**
 * A missing or blank word is refused on its own, because Number would turn a blank one into 0. So
 * "0x10" gives 16, while "1e999" is refused as not finite.
 */
function numberOf(text: string | undefined, what: string): number {
  const value = Number(text);
  if (text === undefined || text.trim() === "" || !Number.isFinite(value)) {
    throw new Error(`${what} must be a number, not "${text ?? ""}"`);
  }
  return value;
}

/**
 * Only a missing word takes the default; one that is there but is no number still throws.
 */
const optional = (text: string | undefined, what: string, otherwise: number) =>
  text === undefined ? otherwise : numberOf(text, what);

/**
 * The place in the list is the port number: "A" and "a" give 0, "b" gives 1, and any other word
 * gives -1 and is refused.
 */
function portOf(name: string | undefined): number {
  const port = ["a", "b"].indexOf((name ?? "").toLowerCase());
  if (port < 0) throw new Error(`a port is a or b, not "${name}"`);
  return port;
}

function listUnits(): void {
  for (const unit of simUnits()) {
    const presence = simGet(unit, "presence");
    const handle = simGet(unit, "handle") || "-";
    print(`${handle.padStart(2)}  ${unit.padEnd(15)}  ${simGet(unit, "mac")}  ${presence}`);
  }
}

/**
 * Splits at the first equals sign, so the value may hold more of them: "second.a=seq=42" sets
 * second.a to "seq=42". Pairs are set one after another, so those before a malformed one have
 * already taken effect.
 */
function setKeys([unit = "", ...pairs]: string[]): void {
  for (const pair of pairs) {
    const equals = pair.indexOf("=");
    if (equals < 1) throw new Error(`"${pair}" is not key=value`);
    simSet(unit, pair.slice(0, equals), pair.slice(equals + 1));
  }
}

const COMMANDS: Record<string, Command> = {
  build: {
    usage: "build",
    words: [0, 0],
    // The library was built before this program started.
    run: () => print(process.env.KELVANE_API_LIBRARY ?? ""),
  },
  list: { usage: "list", words: [0, 0], run: listUnits },
  use: {
    usage: "use <scenario or file>",
    words: [1, 1],
    // The defaults of required words, here and below, only satisfy the type checker, since the
    // number of words was checked before.
    run: ([scenario = ""]) => useScenario(scenario),
  },
  reset: { usage: "reset", words: [0, 0], run: () => useScenario({}) },
  add: {
    usage: "add <unit> <like>",
    words: [2, 2],
    run: ([unit = "", like = ""]) => simAdd(unit, like),
  },
  plug: { usage: "plug <unit>", words: [1, 1], run: ([unit]) => simPlug(unit) },
  unplug: { usage: "unplug <unit>", words: [1, 1], run: ([unit]) => simUnplug(unit) },
  set: { usage: "set <unit> key=value ...", words: [2, 1000], run: setKeys },
  get: {
    usage: "get <unit> [key]",
    words: [1, 2],
    run: ([unit = "", key = "state"]) => print(simGet(unit, key)),
  },
  fail: {
    usage: "fail <unit> <function> <code> [times]",
    words: [3, 4],
    run: ([unit = "", call = "", code, times]) =>
      simFail(unit, call, numberOf(code, "the code"), optional(times, "times", 1)),
  },
  play: {
    usage: "play <unit> <port> <capture file> [--rate n] [--loop]",
    words: [3, 3],
    // A flag that was not given is undefined, and the comparison turns it into false.
    run: ([unit = "", port, file = ""], { rate, loop }) =>
      playCapture(unit, portOf(port), file, optional(rate, "the rate", 0), loop === true),
  },
  sent: {
    usage: "sent <unit> <port> <out.pcapng>",
    words: [3, 3],
    run: ([unit = "", port, file = ""]) => print(`${saveSent(unit, portOf(port), file)} frames`),
  },
  capture: {
    usage:
      "capture <unit> <folder> [--seconds n] [--size bytes] [--files n] [--ring] [--raw] [--microburst]",
    words: [2, 2],
    // captureToDisk finds the unit by its MAC address, so the name is translated first. It records
    // for 10 seconds unless told otherwise, and 0 for size or files sets no limit.
    run: async ([unit = "", folder = ""], { seconds, size, files, ring, raw, microburst }) => {
      const done = await captureToDisk(simGet(unit, "mac"), folder, {
        seconds: optional(seconds, "the seconds", 10),
        size: optional(size, "the size", 0),
        files: optional(files, "the files", 0),
        ring: ring === true,
        raw: raw === true,
        microburst: microburst === true,
      });
      print(`${done.filesWritten} files, ${done.bytesWritten} bytes`);
    },
  },
  images: { usage: "images", words: [0, 0], run: () => writeImages().forEach(print) },
};

/** Runs one command; the answer is the exit code. */
export async function runCommand(args: string[]): Promise<number> {
  const [name = "", ...rest] = args;
  // Looks only at the table's own keys, so that an inherited name such as "toString" is an unknown
  // command.
  const command = Object.hasOwn(COMMANDS, name) ? COMMANDS[name] : undefined;
  if (!command) {
    const usages = Object.values(COMMANDS).map(({ usage }) => `  ${usage}\n`);
    // A request for help prints the usages to stdout and succeeds; an unknown name prints them to
    // stderr and gives 1.
    const asked = name === "" || name === "help";
    (asked ? process.stdout : process.stderr).write(
      `${asked ? "Controls the simulated units." : `unknown command "${name}"`}\n${usages.join("")}`,
    );
    return asked ? 0 : 1;
  }
  try {
    // Without options, a word such as -4 is a code.
    const plain = !rest.some((word) => word.startsWith("--"));
    // The "--" in front makes parseArgs take the later words as they stand. Once a real option is
    // among them the words are parsed, and a -4 is then refused as an unknown option.
    const { positionals, values } = parseArgs({
      args: plain ? ["--", ...rest] : rest,
      options: OPTIONS,
      allowPositionals: true,
    });
    const [least, most] = command.words;
    if (positionals.length < least || positionals.length > most) {
      throw new Error(`usage: ${command.usage}`);
    }
    // Awaited inside the try, so that a rejected async command also ends in the catch below.
    await command.run(positionals, values);
    return 0;
  } catch (error) {
    // The library has told the reason of a refusal itself.
    if (!(error instanceof Refused)) {
      process.stderr.write(`${messageOf(error)}\n`);
    }
    return 1;
  }
}
