/**
 * Seals the firmware images for a release: `node scripts/seal.mjs [folder]`. The application takes
 * the images of `dist/firmware`, where they go without a folder, in place of the plain ones.
 */

import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { ensureBundle } from "./lib/bundle.mjs";
import { ensureModules, ROOT } from "./lib/prepare.mjs";

const PLAIN = join(ROOT, "firmware");
const KINDS = { fx3: "sw", fpga: "hw" };

ensureModules();
await ensureBundle();
const { ensureKey, keyFile, seal } = await import("../dist/fwseal.mjs");

ensureKey();
const folder = resolve(process.argv[2] ?? join(ROOT, "dist/firmware"));
mkdirSync(folder, { recursive: true });
const { images } = JSON.parse(readFileSync(join(PLAIN, "index.json"), "utf8"));
const sealed = images.map((image) => {
  const file = `${image.file}.kvf`;
  writeFileSync(join(folder, file), seal(readFileSync(join(PLAIN, image.file))));
  return { ...image, file, kind: KINDS[image.kind] };
});
writeFileSync(join(folder, "index.json"), `${JSON.stringify({ images: sealed }, null, 2)}\n`);
console.log(`${sealed.length} images sealed into ${folder} with the key in ${keyFile()}`);
