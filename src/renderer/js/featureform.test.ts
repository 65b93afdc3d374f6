/** A form between its page and a unit that is slow, refuses, or is changed from elsewhere. */

import { beforeEach, expect, it } from "vitest";
import { createFeatureForm } from "./featureform.ts";

type Settings = { inline: number; loop: number; other: number };

let held: Settings;
let saved: Settings | null;
let takes: boolean;
let keeps: boolean;
/** What the page shows. */
let shown: Settings | null;
let lit: boolean;
let well: boolean;

beforeEach(() => {
  held = { inline: 0, loop: 0, other: 7 };
  saved = { ...held };
  [takes, keeps, lit, well, shown] = [true, true, false, true, null];
});

const settled = () => new Promise((done) => setTimeout(done));

function open(more: { get?(): Promise<Settings | null>; put?(into: Settings): void } = {}) {
  const get = more.get ?? (async () => ({ ...held }));
  return createFeatureForm<Settings>(
    { mac: "02:00:00:00:00:01" },
    {
      what: "features",
      get,
      getSaved: async () => saved,
      async update(put) {
        const block = { ...held };
        put(block);
        await settled();
        if (takes) held = block;
        return takes ? block : null;
      },
      async save() {
        if (keeps) saved = { ...held };
        return keeps;
      },
    },
    {
      owned: ["inline", "loop"],
      show: (told) => {
        shown = told;
      },
      put: more.put,
      light: (unsaved) => {
        lit = unsaved;
      },
      answered: (so) => {
        well = so;
      },
    },
  );
}

const goInline = (into: Settings) => {
  into.inline = 1;
};

it("lights Save while the unit would start with something else", async () => {
  const form = open();
  held.other = 8; // another page's
  expect(await form.load()).toBe(true);
  await settled();
  expect([shown, lit]).toEqual([held, false]);
  held.other = 9;
  await form.change(goInline);
  await settled();
  expect([held, lit]).toEqual([{ inline: 1, loop: 0, other: 9 }, true]);
  await form.change((into) => {
    into.inline = 0;
  });
  await settled();
  expect(lit).toBe(false);
  await form.change(goInline);
  expect([await form.keep(), saved?.inline, lit]).toEqual([true, 1, false]);
});

it("takes a refusal for what it is", async () => {
  const form = open();
  await form.load();
  takes = false;
  expect([await form.change(goInline), form.applied()?.inline, well]).toEqual([false, 0, false]);
  takes = true;
  await form.change(goInline);
  await settled();
  keeps = false;
  expect([await form.keep(), saved?.inline, lit, well]).toEqual([false, 0, true, false]);
});

it("lets no late answer undo a change", async () => {
  const answers: ((told: Settings) => void)[] = [];
  const form = open({ get: () => new Promise((answer) => answers.push(answer)) });
  const before = { ...held };
  const early = form.load();
  const change = form.change(goInline);
  const during = form.load();
  await change;
  for (const answer of answers) answer(before);
  expect([await early, await during]).toEqual([false, false]);
  expect([shown?.inline, form.applied()?.inline]).toEqual([1, 1]);
});

it("counts what stands in the controls as unsaved where Save writes them", async () => {
  let typed = 0;
  const form = open({
    put: (into) => {
      into.loop = typed;
    },
  });
  await form.load();
  typed = 1;
  form.edited();
  await settled();
  expect([lit, held.loop]).toEqual([true, 0]);
  typed = 0;
  form.edited();
  await settled();
  expect(lit).toBe(false);
});
