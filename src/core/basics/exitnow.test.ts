import { execFileSync, spawnSync } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { afterAll, expect, it } from "vitest";

const folder = mkdtempSync(join(tmpdir(), "exitnow-"));
afterAll(() => rmSync(folder, { recursive: true }));

it("ends a process whose file never answers, after what others do at the end", async () => {
  const pipe = join(folder, "pipe");
  execFileSync("mkfifo", [pipe]);
  const contents = `
    import { open } from "node:fs/promises";
    import { exitNow } from "./exitnow.ts";
    open(${JSON.stringify(pipe)});
    process.on("exit", () => console.log("last words"));
    setTimeout(() => exitNow(3), 100);`;
  const { outputFiles } = await build({
    stdin: { contents, resolveDir: import.meta.dirname, loader: "ts" },
    bundle: true,
    write: false,
    format: "esm",
    platform: "node",
    packages: "external",
  });
  const program = outputFiles[0]?.text ?? "";
  const ended = spawnSync(process.execPath, ["--input-type=module", "-e", program], {
    encoding: "utf8",
    timeout: 20_000,
  });
  expect(ended).toMatchObject({ status: 3, stdout: "last words\n", stderr: "" });
});
