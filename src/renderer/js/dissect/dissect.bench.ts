/*
 * Times `dissect` against tshark on the same 100,000 UDP frames, then alone on 500 large ones. The
 * frames are built once, when the module loads, so their making isn't timed. The ordinary ones are
 * also written as a capture into a temporary folder, which tshark reads and `afterAll` removes.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, bench, describe } from "vitest";
import { dissect } from "../dissect.ts";
import { be, udp } from "./testing/frames.ts";
import { pcapOf } from "./testing/pdml.ts";

const ORDINARY = Array.from({ length: 100_000 }, (_, i) => udp(9000, [...be(4, i), ...be(28, 0)]));
const LARGE = Array.from({ length: 500 }, (_, i) => udp(9000, be(1458, i)));

const folder = mkdtempSync(join(tmpdir(), "kelvane-bench-"));
const capture = join(folder, "ordinary.pcap");
writeFileSync(capture, pcapOf(ORDINARY));
afterAll(() => rmSync(folder, { recursive: true }));

/**
 * With both times at zero, the iteration counts alone decide how long a run lasts.
 */
const FEW = { iterations: 5, time: 0, warmupIterations: 1, warmupTime: 0 };

// Both run on one processor: ours must take less than a third of tshark's time.
describe("100,000 ordinary UDP frames, full trees with checksums", () => {
  bench(
    "dissect",
    () => {
      for (const frame of ORDINARY) {
        dissect(frame);
      }
    },
    FEW,
  );

  bench(
    "tshark -V",
    () => {
      // tshark doesn't verify these checksums by default; without the options it would do less
      // work than `dissect`.
      const checks = ["ip", "udp"].flatMap((proto) => ["-o", `${proto}.check_checksum:TRUE`]);
      execFileSync("tshark", ["-r", capture, "-n", "-V", ...checks], {
        stdio: "ignore",
      });
    },
    FEW,
  );
});

// What an edit in PACKET VIEW waits for: less than 50 ms.
describe("500 frames of 1,500 bytes", () => {
  bench("dissect", () => {
    for (const frame of LARGE) {
      dissect(frame);
    }
  });
});
