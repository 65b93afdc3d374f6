import { expect, test, vi } from "vitest";
import * as wireshark from "../../main/wireshark.ts";
import { run } from "../testing.ts";

vi.mock("../../main/wireshark.ts", () => ({ status: vi.fn(), install: vi.fn() }));

const mocked = vi.mocked(wireshark);

test.each([
  ["what is absent or old", "old current absent", "extcap dll", 0],
  ["nothing where the rest is up to date", "current current missing", "", 0],
  [
    "each where none can be there, to say why",
    "missing missing nowireshark",
    "extcap plugin dll",
    1,
  ],
])("install takes %s", async (_, states, asked, code) => {
  const [extcap, plugin, dll] = states.split(" ").map((state) => ({ state }));
  const status = { extcap, plugin, dll } as unknown as wireshark.Status;
  mocked.status.mockReturnValue(status);
  mocked.install.mockReset().mockImplementation((piece) => {
    const ok = code === 0;
    return { ok, done: ok ? [`${piece}: installed`] : [], failed: [], status };
  });
  const ran = await run("wireshark install");
  expect(mocked.install.mock.calls.flat().join(" ")).toBe(asked);
  expect(ran.code).toBe(code);
  expect(ran.output === "everything is already up to date\n").toBe(asked === "");
});

test("two pieces at once are refused, not the second one passed over", async () => {
  mocked.install.mockReset();
  await expect(run("wireshark install extcap lua")).rejects.toThrow("wireshark: status, install");
  expect(mocked.install).not.toHaveBeenCalled();
});
