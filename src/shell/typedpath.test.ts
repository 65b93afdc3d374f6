/*
 * Resolves typed texts against /docs: doubled and trailing slashes go, a ~ counts as home only
 * alone or before a slash, and blank text gives /docs itself.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { typedPath } from "./typedpath.ts";

it.runIf(process.platform !== "win32")("takes a typed folder for what its user means", () => {
  const cases = {
    "/data//captures/": "/data/captures",
    "~": homedir(),
    "~/lab 3": join(homedir(), "lab 3"),
    "~lab": "/docs/~lab",
    "lab/../rack": "/docs/rack",
    "  ": "/docs",
    "": "/docs",
  };
  const found = Object.keys(cases).map((typed) => [typed, typedPath(typed, "/docs")]);
  expect(Object.fromEntries(found)).toEqual(cases);
});
