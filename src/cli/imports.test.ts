/*
 * Bundles the tool from its entry point without writing any output, then checks by esbuild's
 * metafile which modules and outside packages its imports reach.
 */
import { build } from "esbuild";
import { expect, test } from "vitest";
import { appRoot } from "../core/basics/approot.ts";

test("the tool holds nothing of the window and the shell", async () => {
  const { metafile } = await build({
    absWorkingDir: appRoot(),
    entryPoints: ["src/cli/main.ts"],
    bundle: true,
    write: false,
    metafile: true,
    format: "esm",
    platform: "node",
    packages: "external",
  });
  const modules = Object.keys(metafile.inputs);
  // Proves that the walk got as far as the main-side modules; an empty module list would pass the
  // next check, too.
  expect(modules).toContain("src/main/fwseal.ts");
  expect(modules.filter((path) => /^src\/(shell|renderer)\//.test(path))).toEqual([]);
  const packages = Object.values(metafile.inputs)
    .flatMap(({ imports }) => imports)
    .filter(({ external, path }) => external && !path.startsWith("node:"));
  expect(packages).toEqual([]);
});
