/*
 * Checks how Wireshark and mergecap are started, with shell scripts standing in the places of the
 * programs. Each test has its own temporary folder, which is also its home. A script from recorder
 * leaves its arguments in a file, which startedWith waits for, reads and deletes, so a later call
 * sees only a later start. Captures carry a number in each frame's first byte, by which framesOf
 * tells what a merge kept. Several tests pass on to the real /usr/bin/mergecap and need it
 * installed.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statfsSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { pcapngWrite, readCapture } from "../pktgen.ts";
import { wiresharkFound } from "./find.ts";
import { mergeAndOpen, openEvents } from "./merge.ts";
import { launch, liveFilter, openFile, openLive } from "./open.ts";
import { setUseProfile } from "./profile.ts";
import { commandFor } from "./sandbox.ts";

let folder: string;
let wireshark: string | null;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "open-"));
  // Home is where the profile and a user's Flathub programs are looked for, so nothing from the
  // real home can change a result.
  vi.stubEnv("HOME", folder);
  // The absent path comes first, so the search has to pass over it to reach the script.
  wireshark = wiresharkFound([join(folder, "absent"), recorder("wireshark")]);
});
afterEach(() => {
  vi.unstubAllEnvs();
  // The switch is state of the profile module and outlives a test; left on, it could add arguments
  // to the next start.
  setUseProfile(false);
  rmSync(folder, { recursive: true });
});

/** A program that writes down what it is started with, then does what it is told to. */
function recorder(name: string, then = ""): string {
  const path = join(folder, name);
  const told = join(folder, `${name}.args`);
  // The arguments go to a second name and are then renamed, so a waiting reader never finds half a
  // list. They stand one to a line, which means that an argument containing a line break would be
  // read back as two.
  writeFileSync(
    path,
    `#!/bin/sh\nprintf '%s\\n' "$@" > "${told}.new"\nmv "${told}.new" "${told}"\n${then}\n`,
  );
  chmodSync(path, 0o755);
  return path;
}

/** What the program was started with since it was last asked. */
async function startedWith(name = "wireshark"): Promise<string[]> {
  const told = join(folder, `${name}.args`);
  // A launch is over once the process has been spawned, which may be before the script has written
  // anything.
  await vi.waitUntil(() => existsSync(told), { timeout: 10_000 });
  const args = readFileSync(told, "utf8").trimEnd().split("\n");
  // Without this the next call would return at once with the old arguments.
  rmSync(told);
  return args;
}

/** A capture whose frames carry these seconds in their first byte and as their time. */
function capture(name: string, ...seconds: number[]): string {
  const path = join(folder, name);
  const now = Math.floor(Date.now() / 1000);
  // Seconds count from now, and negative ones lie in the past. In the byte they wrap round, -60
  // becoming 196, so tests with such times count frames instead of comparing them.
  const frames = seconds.map((second) => ({
    data: new Uint8Array(60).fill(second, 0, 1),
    tsNs: BigInt(now + second) * 1_000_000_000n,
  }));
  writeFileSync(path, pcapngWrite(frames));
  return path;
}
const framesOf = (path: string) =>
  readCapture(readFileSync(path)).frames.map(({ data }) => data[0]);

describe("Wireshark is started", () => {
  it("on a file, with a filter, live, and in the maker's profile", async () => {
    const file = capture("my capture.pcapng", 1);
    expect(await openFile(file, "", wireshark)).toEqual({ ok: true });
    expect(await startedWith()).toEqual(["-r", file]);
    await openFile(file, 'frame contains "a b" && tcp', wireshark);
    expect(await startedWith()).toEqual(["-r", file, "-Y", 'frame contains "a b" && tcp']);
    await openLive("00:1A:2B:3C:4D:5E", wireshark);
    expect(await startedWith()).toEqual(["-k", "-i", "Kelvane001a2b3c4d5e"]);

    // The switch alone adds nothing: as long as the profile's folder is missing, the arguments
    // stay as they were.
    setUseProfile(true);
    await launch(["-k"], wireshark);
    expect(await startedWith()).toEqual(["-k"]);
    mkdirSync(join(folder, ".config/wireshark/profiles/Kelvane"), { recursive: true });
    await launch(["-k"], wireshark);
    expect(await startedWith()).toEqual(["-C", "Kelvane", "-k"]);
  });

  it("or says why not", async () => {
    const file = capture("a.pcapng", 1);
    const notFound = { error: "Wireshark was not found on this machine" };
    expect(await openFile(file, "", null)).toEqual(notFound);
    // The script exists and could run, but a path ending in tshark is refused because it opens no
    // window.
    expect(await openFile(file, "", recorder("tshark"))).toEqual(notFound);
    expect(await openFile(join(folder, "absent.pcap"), "", wireshark)).toEqual({
      error: "The capture file is not there",
    });
    expect(await openLive("", wireshark)).toEqual({ error: "No Kelvane selected" });
    // The capture itself is given as the program. It is not executable, so the spawn fails and the
    // system's error becomes the answer.
    expect((await openFile(file, "", file)).error).toContain("EACCES");
  });
});

describe("merging", () => {
  it("onto one of the inputs keeps the frames of both", async () => {
    recorder("mergecap", 'exec /usr/bin/mergecap "$@"');
    const a = capture("a.pcapng", 1, 3, 5);
    const b = capture("b.pcapng", 2, 4);
    expect(await mergeAndOpen([a, b], a, wireshark)).toEqual({ ok: true, file: a });
    expect(framesOf(a)).toEqual([1, 2, 3, 4, 5]);
    // mergecap writes under a random hidden name, so only the folder of its output can be
    // compared. That folder has to be the final one for the rename to stay on one disk.
    const [option, output = "", ...inputs] = await startedWith("mergecap");
    expect([option, dirname(output), ...inputs]).toEqual(["-w", folder, a, b]);
    expect(await startedWith()).toEqual(["-r", a]);
    // Both argument files were taken away by startedWith above, so anything extra here would be a
    // leftover of the merge.
    expect(readdirSync(folder).sort()).toEqual(["a.pcapng", "b.pcapng", "mergecap", "wireshark"]);
  });

  it("without Wireshark tells where the merged file is", async () => {
    recorder("mergecap", 'exec /usr/bin/mergecap "$@"');
    const [a, both] = [capture("a.pcapng", 1), join(folder, "both.pcapng")];
    // Merging comes before opening and succeeds here, so the answer holds both the error and the
    // file. The same input given twice yields its frame twice.
    expect(await mergeAndOpen([a, a], both, recorder("tshark"))).toEqual({
      error: "Wireshark was not found on this machine",
      file: both,
    });
    expect(framesOf(both)).toEqual([1, 1]);
  });

  it("that fails leaves the output as it was", async () => {
    // The second argument is the output, after "-w". The script leaves half a file there and
    // fails, and its message comes back trimmed.
    recorder("mergecap", 'echo half > "$2"; echo "  The file is cut short." >&2; exit 2');
    const a = capture("a.pcapng", 1);
    expect(await mergeAndOpen([a, a], a, wireshark)).toEqual({ error: "The file is cut short." });
    expect(framesOf(a)).toEqual([1]);
    // The temporary name ends in the output's own name, which is how a leftover would be
    // recognised.
    expect(readdirSync(folder).filter((name) => name.endsWith("-a.pcapng"))).toEqual([]);
    // Null stays null, whereas undefined would start a search for the installed Wireshark.
    expect(await mergeAndOpen([a, a], a, null)).toEqual({
      error: "mergecap was not found beside Wireshark",
    });
  });

  it("ends with the Manager, and leaves nothing behind", async () => {
    // Remembered so that only the listener added by the merge is called below, and not those of
    // the test runner.
    const others = process.listeners("exit");
    // With exec the sleep takes the shell's place, so the kill reaches it. Otherwise it would live
    // on and hold the pipes open, and the merge would not settle until it ended.
    recorder("mergecap", 'echo half > "$2"; exec sleep 30');
    const a = capture("a.pcapng", 1);
    const merged = mergeAndOpen([a, a], join(folder, "ab.pcapng"), wireshark);
    const [, output = ""] = await startedWith("mergecap");
    // The script writes its arguments before the output, so having the arguments does not yet mean
    // that the file exists.
    await vi.waitUntil(() => existsSync(output), 10_000);
    for (const end of process.listeners("exit")) if (!others.includes(end)) end(0);
    expect(existsSync(output)).toBe(false);
    // The killed process wrote no message, so the merge falls back on the text for a run that was
    // stopped.
    expect((await merged).error).toBe("Merging the captures takes too long");
  });
});

describe("events", () => {
  const now = () => Date.now() / 1000;
  // Bounds are seconds relative to now, on the same scale as the times given to capture.
  const span = (lo: number, hi: number) => ({
    dir: folder,
    pattern: "ring%N.pcapng",
    lo: now() + lo,
    hi: now() + hi,
    filter: "tcp",
    tmp: join(folder, "tmp"),
  });

  it("open in the files that hold them, merged when there are several", async () => {
    recorder("mergecap", 'exec /usr/bin/mergecap "$@"');
    mkdirSync(join(folder, "tmp"));
    const first = capture("ring1.pcapng", -60, -50);
    const second = capture("ring2.pcapng", -20, -10);
    // The span from -45 to -30 falls between the last frame of the first file, at -50, and the
    // first of the second, at -20. The earlier file is opened as it is, without a merge.
    expect(await openEvents(span(-45, -30), wireshark)).toEqual({ ok: true, file: first });
    expect(await startedWith()).toEqual(["-r", first, "-Y", "tcp"]);

    const merged = join(folder, "tmp/kelvane-microbursts.pcapng");
    expect(await openEvents(span(-15, 0), wireshark)).toEqual({ ok: true, file: merged });
    expect(await startedWith()).toEqual(["-r", merged, "-Y", "tcp"]);
    // The first two arguments are "-w" and the random output; the inputs follow, oldest first.
    expect((await startedWith("mergecap")).slice(2)).toEqual([first, second]);
    expect(framesOf(merged)).toHaveLength(4);

    // The file that is being written ends within a packet.
    truncateSync(second, statSync(second).size - 20);
    // The real mergecap reports a failure that names the last input as cut short. For a running
    // capture this is accepted, and three of the four frames remain because the damaged one is
    // lost.
    expect(await openEvents(span(-15, 0), wireshark)).toEqual({ ok: true, file: merged });
    expect(await startedWith()).toEqual(["-r", merged, "-Y", "tcp"]);
    expect(framesOf(merged)).toHaveLength(3);

    // Any other failure is not forgiven: the first file is opened in place of the merged one, and
    // the message is passed along.
    recorder("mergecap", "echo No space left on device >&2; exit 1");
    expect(await openEvents(span(-15, 0), wireshark)).toEqual({
      ok: true,
      file: first,
      unmerged: "No space left on device",
    });
    expect(await startedWith()).toEqual(["-r", first, "-Y", "tcp"]);
  });

  it("are not merged where a capture still needs the room; the user's own merge is", async () => {
    // This script never reads its inputs, which matters because one of them is about to claim an
    // enormous size.
    recorder("mergecap", 'echo merged > "$2"');
    mkdirSync(join(folder, "tmp"));
    const first = capture("ring1.pcapng", -60, -50);
    const second = capture("ring2.pcapng", -20, -10);
    const { bavail, bsize } = statfsSync(folder);
    // The size becomes about 0.7 of the free space. For a running capture twice the inputs must
    // fit, 1.4 of what is free, and the merge is refused. The user's own merge needs them once,
    // 0.7, and goes ahead.
    truncateSync(second, Math.floor(0.7 * bavail) * bsize); // takes none of it
    expect(await openEvents(span(-15, 0), wireshark)).toEqual({
      ok: true,
      file: first,
      unmerged: "There is too little room on the disk to merge the captures",
    });
    expect(await startedWith()).toEqual(["-r", first, "-Y", "tcp"]);
    const both = join(folder, "both.pcapng");
    expect(await mergeAndOpen([first, second], both, wireshark)).toEqual({ ok: true, file: both });
    expect(await startedWith()).toEqual(["-r", both]);
  });

  it("that no file holds are reported", async () => {
    capture("ring1.pcapng", -60);
    // The only frame is at -60, and the span has ended long before it, at -400.
    expect((await openEvents(span(-500, -400), wireshark)).error).toMatch(/^No capture file holds/);
    expect(await openEvents({ ...span(0, 0), dir: join(folder, "x") }, wireshark)).toEqual({
      error: "The capture folder cannot be read",
    });
  });
});

it("hands a live Wireshark its filter through a file", () => {
  // Neither of the two folders exists yet, so both have to be created on the way.
  const maker = join(folder, "new/Ostevar");
  expect(liveFilter(maker, "kelvane.burst == 5")).toEqual({ ok: true });
  expect(readFileSync(join(maker, "wireshark-filter.txt"), "utf8")).toMatch(
    /^\d{13}\nkelvane\.burst == 5\n$/,
  );
  // A file stands where the folder should be, so creating the folder fails and the error is
  // returned instead of thrown.
  const file = join(folder, "wireshark");
  expect(liveFilter(file, "").error).toContain("EEXIST");
});

describe.skipIf(process.platform !== "linux")("across sandboxes", () => {
  const flathub = ".local/share/flatpak/app/org.wireshark.Wireshark/current/active/files/bin";

  it("a Flathub program runs in its own, and may reach the files it is given", () => {
    // Only the folder of the capture is opened to the sandbox. Its colon is escaped because
    // flatpak reads what follows a colon there as an access mode, such as ":ro".
    const args = ["-r", "/data/my captures 10:30/a.pcap", "-Y", "tcp"];
    expect(commandFor(join(folder, flathub, "wireshark"), args, { desktop: true })).toEqual([
      "flatpak",
      "run",
      "--filesystem=/data/my captures 10\\:30",
      "--command=wireshark",
      "org.wireshark.Wireshark",
      ...args,
    ]);
  });

  it("a program of the host starts there, on the desktop's display", async () => {
    // This variable marks that we run inside a sandbox ourselves. The host's files then appear
    // below /run/host, a prefix that has to go again when the program starts on the host.
    vi.stubEnv("FLATPAK_ID", "com.example.manager");
    expect(commandFor("/run/host/usr/bin/mergecap", ["-w", "/a"])).toEqual([
      ...["flatpak-spawn", "--host", "/usr/bin/mergecap", "-w", "/a"],
    ]);

    // The shell on the host, with a service manager that knows the desktop.
    recorder("flatpak-spawn", 'shift; unset DISPLAY; exec "$@"');
    // Notes which display settings have reached the program by the time it starts.
    recorder("flatpak", `echo "$DISPLAY|$XAUTHORITY" > "${join(folder, "display")}"`);
    recorder("systemctl", "echo HOME=/; echo DISPLAY=:7");
    // The scripts come first on the path, so they are found by name before any real program.
    vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
    vi.stubEnv("XAUTHORITY", "kept");
    // The quotes, the semicolon and the substitution would act if a shell read this text as code.
    // It has to arrive unchanged, and the file "run" must not appear.
    const args = ["-Y", `"; touch '${join(folder, "run")}' $(false) "`];
    await launch(args, join(folder, flathub, "wireshark"));
    expect((await startedWith("flatpak")).slice(-3)).toEqual(["org.wireshark.Wireshark", ...args]);
    await vi.waitUntil(() => existsSync(join(folder, "display")), 10_000);
    // The display was unset on the way and comes back from what systemctl prints, while the other
    // variable keeps the value stubbed here.
    expect(readFileSync(join(folder, "display"), "utf8")).toBe(":7|kept\n");
    expect(existsSync(join(folder, "run"))).toBe(false);
  });
});
