import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { expect, it } from "vitest";
import { appRoot } from "../src/core/approot.ts";

/** For each folder, what its programs may import beside their own folder. The first row that fits holds. */
const MAY_IMPORT: readonly [folder: string, allowed: readonly string[]][] = [
  ["src/core/shared/", []],
  ["src/core/", ["src/main/capture.ts", "src/main/capture/", "src/main/device/"]],
  ["src/renderer/", ["src/core/shared/"]],
  ["src/shell/", ["src/core/"]],
  ["src/cli/", ["src/core/", "src/main/", "package.json"]],
  ["src/main/app/", ["src/core/", "src/main/", "src/shell/"]],
  ["src/main/bridge.ts", ["src/core/shared/", "src/shell/page/"]],
  ["src/main/main.ts", ["src/core/", "src/main/", "src/shell/"]],
  ["src/main/", ["src/core/"]],
  ["sim/", ["src/core/", "src/main/capture.ts", "src/main/capture/"]],
];

const IMPORT = /(?:\bfrom\s+|\bimport\s*\(?\s*)"(\.[^"]+)"/g;

function programs(folder: string): string[] {
  return readdirSync(join(appRoot(), folder), { recursive: true, encoding: "utf8" })
    .filter((name) => /\.ts$/.test(name) && !/\.(test|bench)\.ts$|testing/.test(name))
    .map((name) => `${folder}/${name}`);
}

function importsOf(file: string): string[] {
  const text = readFileSync(join(appRoot(), file), "utf8");
  return [...text.matchAll(IMPORT)].map(([, path = ""]) =>
    relative(appRoot(), join(appRoot(), dirname(file), path)),
  );
}

it("dependencies point one way", () => {
  const wrong = [...programs("src"), ...programs("sim")].flatMap((file) => {
    const [folder = "", allowed = []] = MAY_IMPORT.find(([start]) => file.startsWith(start)) ?? [];
    return importsOf(file)
      .filter((path) => ![folder, ...allowed].some((start) => path.startsWith(start)))
      .map((path) => `${file} imports ${path}`);
  });
  expect(wrong).toEqual([]);
});
