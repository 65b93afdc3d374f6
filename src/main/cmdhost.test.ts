/*
 * Bundles the relay and the tool into a temporary application and checks, with real processes, how
 * arguments, input, output, exit codes and signals pass between them. The tool's commands are
 * replaced by a few that echo, wait or die on demand, so the expected bytes are known exactly.
 * `start` spawns a bundle and collects what it writes until it ends. Where a signal or a line has
 * to reach a running command, the test first waits for output, which tells that the command is
 * under way.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, test } from "vitest";
import { appRoot } from "../core/basics/approot.ts";

/** An application of its own: the relay, and the tool's process around commands of the test. */
const application = mkdtempSync(join(tmpdir(), "kelvane-relay-"));
/**
 * `relay` forks `dist/kelvane-cmd.cjs` under the application's root, so the tool's name and
 * directory have to match that path.
 */
const [RELAY, TOOL] = ["relay.mjs", "kelvane-cmd.cjs"].map((name) =>
  join(application, "dist", name),
) as [string, string];

/**
 * Plain JavaScript, because the plugin that loads it names no loader. A command that runs to its
 * end writes its words to stderr, joined by a bar, and returns 3; that tells a full run from one
 * cut short.
 */
const COMMANDS = `import { readText, stdinLines, stdinStream } from "./stdin.ts";
  import { serving, sleep } from "./ending.ts";
  export async function main([command, ...words]) {
    if (command === "die") process.kill(process.pid, "SIGKILL");
    if (command === "copy") for await (const piece of stdinStream()) process.stdout.write(piece);
    if (command === "list") process.stdout.write((await readText("-")).toUpperCase());
    if (command === "serve") {
      try {
        if (words[0] === "well") serving();
        process.stdout.write("ready\\n");
        for await (const line of stdinLines()) {
          if (line === "quit") break;
          process.stdout.write(line + "\\n");
        }
      } finally {
        process.stderr.write("all is off\\n");
      }
    }
    if (command === "wait") {
      setTimeout(() => process.stdout.write("ready\\n"), 1);
      await (words[0] === "input" ? readText("-") : sleep(60_000));
    }
    process.stderr.write(words.join("|"));
    return 3;
  }`;

beforeAll(async () => {
  writeFileSync(join(application, "package.json"), "{}");
  const relay = `import { relay } from "./src/main/cmdhost.ts"; relay(process.argv.slice(2));`;
  const tool = `import "./src/cli/main.ts";`;
  for (const [outfile, contents] of [[RELAY, relay] as const, [TOOL, tool] as const]) {
    await build({
      stdin: { contents, resolveDir: appRoot(), loader: "ts" },
      outfile,
      bundle: true,
      format: outfile === TOOL ? "cjs" : "esm",
      platform: "node",
      plugins: [
        {
          name: "commands of the test",
          // The dot before `run` matches the path separator of either kind. The relative imports
          // in COMMANDS resolve beside the file it replaces.
          setup: ({ onLoad }) => onLoad({ filter: /cli.run\.ts$/ }, () => ({ contents: COMMANDS })),
        },
      ],
    });
  }
});
afterAll(() => rmSync(application, { recursive: true }));

function start(file: string, ...args: string[]) {
  const child = spawn(process.execPath, [file, ...args]);
  const output: Buffer[] = [];
  let errors = "";
  child.stdout.on("data", (piece: Buffer) => output.push(piece));
  child.stderr.on("data", (text) => {
    errors += text;
  });
  // A command may end before its input is written. Without a listener the failed write would be an
  // uncaught error and break the run.
  child.stdin.on("error", () => {});
  const ended = new Promise<{
    end: number | NodeJS.Signals | null;
    output: Buffer;
    errors: string;
  }>((resolve) => {
    // Unlike `exit`, `close` waits until the pipes are shut, also by a tool that inherited them
    // from the relay. A process that died of a signal has a null code, so the signal's name is
    // taken.
    child.on("close", (code, signal) =>
      resolve({ end: code ?? signal, output: Buffer.concat(output), errors }),
    );
  });
  return { child, ended };
}

test("arguments, input, output and exit code pass as they are", async () => {
  // Random bytes in this amount travel as several base64 messages, so a lost, swapped or
  // re-encoded piece breaks the equality. The empty last word leaves the bar at the end of `two
  // words|`.
  const input = randomBytes(300_000);
  const { child, ended } = start(RELAY, "copy", "two words", "");
  child.stdin.end(input);
  const { end, output, errors } = await ended;
  expect({ end, errors }).toEqual({ end: 3, errors: "two words|" });
  expect(output.equals(input)).toBe(true);
});

test("who started a tool that was killed or interrupted sees that", async () => {
  expect((await start(RELAY, "die").ended).end).toBe("SIGKILL");
  for (const file of [TOOL, RELAY]) {
    // The first word is not `well`, so `serving` is not called: the `finally` block still runs,
    // but the process dies of the signal instead of returning 3.
    const { child, ended } = start(file, "serve", "until the end of the input");
    child.stdout.once("data", () => child.kill("SIGINT"));
    expect(await ended).toMatchObject({ end: "SIGINT", errors: expect.stringMatching(/^all is/) });
  }
});

test("a command that wants no input leaves it to the script", async () => {
  // The loop and the relay share one stdin. A relay that read it unasked would swallow `two` and
  // `three`; `none` matches no command, so nothing asks for input.
  const loop = `while read word; do "${process.execPath}" "${RELAY}" none "$word"; done`;
  const child = spawn("sh", ["-c", loop]);
  let errors = "";
  child.stderr.on("data", (text) => {
    errors += text;
  });
  child.stdin.end("one\ntwo\nthree\n");
  await new Promise((resolve) => child.on("close", resolve));
  expect(errors).toBe("onetwothree");
});

const ENDS: Record<string, (child: ChildProcess) => unknown> = {
  "the order to quit": ({ stdin }) => stdin?.write("quit\n"),
  "an interrupt": (child) => child.kill("SIGINT"),
  "a closed terminal": (child) => child.kill("SIGHUP"),
  "a reader that goes away": ({ stdin, stdout }) => {
    // The echo of the line written next then meets a closed pipe.
    stdout?.destroy();
    stdin?.write("one\n");
  },
};

test.each(Object.keys(ENDS))("%s lets a command end as it always does", async (name) => {
  for (const file of [TOOL, RELAY]) {
    const { child, ended } = start(file, "serve", "well");
    child.stdout.once("data", () => ENDS[name]?.(child));
    expect(await ended).toMatchObject({ end: 3, errors: "all is off\nwell" });
  }
});

test("the end of the relay ends the command above it", async () => {
  const { child, ended } = start(RELAY, "serve");
  // SIGKILL leaves the relay no chance to pass anything on; the tool just loses its channel.
  // `close` still waits for the tool's last words.
  child.stdout.once("data", () => child.kill("SIGKILL"));
  expect((await ended).errors).toBe("all is off\n");
});

test.each(["time", "input"])(
  "a command that is cut short in its wait for %s says so",
  async (what) => {
    // The ready line comes from a timer, so the wait has begun when the signal arrives.
    const { child, ended } = start(TOOL, "wait", what);
    child.stdout.once("data", () => child.kill("SIGTERM"));
    expect(await ended).toMatchObject({ end: 1, errors: "interrupted\n" });
  },
);

test("a list is read whole from the input", async () => {
  const { child, ended } = start(RELAY, "list");
  child.stdin.write("one\n");
  // The pause splits the list in two; a reader content with the first piece would give `ONE`
  // alone.
  setTimeout(() => child.stdin.end("two\n"), 50);
  expect((await ended).output.toString()).toBe("ONE\nTWO\n");
});
