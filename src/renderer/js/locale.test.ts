import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";

async function localeOf(osLocale: string, stored: string | null = null) {
  vi.resetModules();
  vi.stubGlobal("kelvane", { osLocale });
  vi.stubGlobal("localStorage", { getItem: () => stored });
  return import("./locale.ts");
}

const OWNERS = [Number.prototype, BigInt.prototype, Date.prototype];
const METHODS = ["toLocaleString", "toLocaleDateString", "toLocaleTimeString"];
const own = OWNERS.map((owner) => ({ owner, methods: Object.getOwnPropertyDescriptors(owner) }));

describe("the system's regional format", () => {
  beforeEach(() => vi.unstubAllGlobals());
  afterEach(() => {
    for (const { owner, methods } of own) {
      for (const name of METHODS) {
        const method = Reflect.get(methods, name);
        if (method) Object.defineProperty(owner, name, method);
      }
    }
  });

  it.each([
    ["de-DE", "1,5", 1.5],
    ["de-DE", "1.234,5", 1234.5],
    ["de-DE", "1.5", 1.5],
    ["de-DE", "1.5000", 1.5],
    ["de-DE", "1.500", 1500],
    ["de-DE", "12.345", 12345],
    ["de-DE", "-1.500", -1500],
    ["de-DE", "1.234.567", 1234567],
    ["de-DE", "1234.567", 1234.567],
    ["fr-FR", "1 234,5", 1234.5],
    ["fr-FR", "1\u202f234,5", 1234.5],
    ["fr-FR", "1.5", 1.5],
    ["fr-FR", "1.234,5", Number.NaN],
    ["en-US", "1,234.5", 1234.5],
    ["en-US", "1,5", 15],
    ["en-US", "  ", Number.NaN],
    ["en-US", "2 µs", Number.NaN],
    ["en-US", ",", Number.NaN],
  ])("in %s reads %j as %d", async (locale, typed, value) => {
    const { parseNum } = await localeOf(locale);
    expect(parseNum(typed)).toBe(value);
  });

  it("writes fixed figures with its decimal mark and no grouping", async () => {
    const { fixed } = await localeOf("de-DE");
    expect([
      fixed(12.34567, 2),
      fixed(1234.5, 1),
      fixed(2.5),
      fixed(-2.5),
      fixed(1.005, 2),
      fixed(-0.04, 1),
    ]).toEqual(["12,35", "1234,5", "3", "-3", "1,00", "0,0"]);
    expect(fixed("link")).toBe("NaN");
  });

  it("serves whoever names no locale, and nobody else", async () => {
    await localeOf("de-DE");
    const day = new Date(2026, 2, 5);
    expect(day.toLocaleDateString()).toBe("5.3.2026");
    expect((1234567.5).toLocaleString()).toBe("1.234.567,5");
    expect(1234567n.toLocaleString()).toBe("1.234.567");
    expect((1234567).toLocaleString("fr-FR")).toBe("1\u202f234\u202f567");
  });

  it("takes a stored region first, and none when the text names none", async () => {
    expect((await localeOf("en-US", "de-de")).OS_LOCALE).toBe("de-DE");
    expect((await localeOf("en-US", "de_DE")).OS_LOCALE).toBeUndefined();
    expect((await localeOf("")).OS_LOCALE).toBeUndefined();
  });
});
