import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { afterAll, beforeAll, expect, test } from "vitest";
import { appRoot } from "../core/approot.ts";

/** An application of its own: the relay, and a tool that gives back what it is given. */
const application = mkdtempSync(join(tmpdir(), "kelvane-relay-"));
const RELAY = `import { relay } from "./src/main/cmdhost.ts"; relay(process.argv.slice(2));`;
const TOOL = `import { flushed } from "./src/cli/output.ts";
  import { stdinStream, toolArguments } from "./src/cli/stdin.ts";
  const [wanted] = toolArguments();
  if (wanted === "die") process.kill(process.pid, "SIGKILL");
  for await (const piece of stdinStream()) process.stdout.write(piece);
  await flushed();
  process.stderr.write(toolArguments().join("|"), () => process.exit(Number(wanted)));`;

beforeAll(async () => {
  writeFileSync(join(application, "package.json"), "{}");
  for (const [name, contents] of Object.entries({ relay: RELAY, "kelvane-cmd": TOOL })) {
    await build({
      stdin: { contents, resolveDir: appRoot(), loader: "ts" },
      outfile: join(application, "dist", `${name}.mjs`),
      bundle: true,
      format: "esm",
      platform: "node",
    });
  }
});
afterAll(() => rmSync(application, { recursive: true }));

async function relayed(args: string[], input: Buffer) {
  const child = spawn(process.execPath, [join(application, "dist/relay.mjs"), ...args]);
  const output: Buffer[] = [];
  let errors = "";
  child.stdout.on("data", (piece: Buffer) => output.push(piece));
  child.stderr.on("data", (text) => {
    errors += text;
  });
  child.stdin.on("error", () => {}).end(input);
  const code = await new Promise((resolve) => child.on("close", resolve));
  return { code, output: Buffer.concat(output), errors };
}

test("arguments, input, output and exit code pass as they are", async () => {
  const input = randomBytes(300_000);
  const { code, output, errors } = await relayed(["3", "two words", ""], input);
  expect({ code, errors }).toEqual({ code: 3, errors: "3|two words|" });
  expect(output.equals(input)).toBe(true);
});

test("a tool that was killed has failed", async () => {
  expect((await relayed(["die"], Buffer.alloc(0))).code).toBe(1);
});
