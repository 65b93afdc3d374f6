/*
 * Puts each sample name into LC_ALL, which systemLocale asks first, and compares the answers with
 * the tags expected; an empty one means that no locale was recognised.
 */
import { afterEach, expect, test, vi } from "vitest";
import { systemLocale } from "./system.ts";

afterEach(() => void vi.unstubAllEnvs());

test.skipIf(process.platform !== "linux")("a locale is one that numbers can be written in", () => {
  const locales = {
    "de_CH.UTF-8": "de-CH",
    "ca_ES@valencia": "ca-ES",
    "C.UTF-8": "",
    POSIX: "",
    "en_US:en": "",
    en_US_: "",
  };
  const read = Object.keys(locales).map((name) => {
    vi.stubEnv("LC_ALL", name);
    return [name, systemLocale()];
  });
  expect(Object.fromEntries(read)).toEqual(locales);
});
