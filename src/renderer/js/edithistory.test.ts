import { expect, it } from "vitest";
import { createHistory } from "./edithistory.ts";

it("undoes a run of typing at once, and takes it back", () => {
  const history = createHistory<string>((text) => text.length);
  history.record("", { tag: "gap" });
  history.record("1", { tag: "gap" });
  history.record("12", { tag: "size" });
  history.record("123");
  history.record("1234");
  const undone = ["now", "1234", "123", "12", ""].map((now) => history.undo(now));
  expect(undone).toEqual(["1234", "123", "12", "", null]);
  expect([history.redo(""), history.redo("12")]).toEqual(["12", "123"]);

  history.record("123", { tag: "gap" }); // another road: the old one is gone
  expect([history.canRedo(), history.undo("5"), history.redo("123")]).toEqual([false, "123", "5"]);
  history.record("5", { tag: "gap" }); // not the run that was undone
  expect(history.undo("56")).toBe("5");
  history.clear();
  expect([history.canUndo(), history.canRedo()]).toEqual([false, false]);
});

it("forgets the oldest steps before they fill the memory, but never the latest", () => {
  const history = createHistory<number>((size) => size);
  for (const size of [1, 20_000_000, 20_000_000, 20_000_001]) history.record(size);
  expect([0, 0, 0].map((now) => history.undo(now))).toEqual([20_000_001, 20_000_000, null]);
  history.record(60_000_000);
  expect(history.undo(0)).toBe(60_000_000);
});
