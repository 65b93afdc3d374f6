import { chmodSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { launchBrowser } from "./browser.ts";

test("says why the browser did not start, not what it always complains of", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvane-browser-"));
  const program = join(folder, "browser");
  const complaints = [
    "[12:34:1230/063227.746141:ERROR:dbus/bus.cc:405] Failed to connect to the bus: no socket",
    "[12:12:1230/063227.795766:ERROR:ozone_platform_x11.cc:257] Missing X server or $DISPLAY",
    "[12:12:1230/063227.795796:ERROR:env.cc:253] The platform failed to initialize.  Exiting.",
  ];
  writeFileSync(program, `#!/bin/sh\ncat >&2 <<'END'\n${complaints.join("\n")}\nEND\nexit 1\n`);
  chmodSync(program, 0o755);
  vi.stubEnv("KELVANE_BROWSER", program);
  await expect(launchBrowser(folder, [])).rejects.toThrow("did not start: Missing X server");
});
