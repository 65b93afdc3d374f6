import { readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { BRIDGE } from "./bridge.ts";

/** The parameters' names of each method, as its declaration orders them. */
function declared(): Record<string, string[]> {
  const text = readFileSync(new URL("bridge.ts", import.meta.url), "utf8");
  const [, methods = ""] = /interface BridgeMethods \{\n(.*?)\n\}/s.exec(text) ?? [];
  const found = [...methods.matchAll(/^ {2}(\w+)\((.*?)\): /gms)];
  return Object.fromEntries(found.map(([, name = "", list = ""]) => [name, parameters(list)]));
}

/** The records among the parameters' types have names of their own. */
function parameters(list: string): string[] {
  const flat = list.replace(/\{.*?\}/gs, "");
  return [...flat.matchAll(/(\w+)\??:/g)].map(([, name = ""]) => name);
}

test("each route names its method's arguments in their order", () => {
  const routes = Object.entries(BRIDGE).map(([name, { args }]) => [name, [...args]]);
  expect(Object.fromEntries(routes)).toEqual(declared());
});
