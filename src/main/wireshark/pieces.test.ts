/*
 * Checks that the pieces are installed, updated and removed in the right places, and that
 * Wireshark and its branch are found on each platform. Every test works in a temporary home, with
 * a source folder to install from and an empty file as Wireshark, whose neighbouring plugins
 * folder makes it branch 4.6. Tests fill the source first, then call install, status and uninstall
 * with the shared setting and look at the files that result. Other platforms are imitated by
 * replacing process.platform, which is put back after each test.
 */
import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { wiresharkBranch, wiresharkCandidates, wiresharkFound } from "./find.ts";
import { extcapDir, personalDir, pluginsDir } from "./folders.ts";
import { install, status, uninstall } from "./pieces.ts";

const FLATHUB = ".local/share/flatpak/app/org.wireshark.Wireshark/current/active/files";
const linux = process.platform === "linux";

let home: string;
let source: string;
/** Its branch comes from its own folder, whatever this machine has installed. */
let setting: { sources: string[]; wireshark: string | null };

/**
 * Creates the folders on the way and returns the path, so a call can stand where a path is needed.
 */
function write(path: string, text: string): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}
const inSource = (name: string, text: string) => write(join(source, name), text);
/**
 * The order is fixed as extcap, dissector, timestamp plugin, profile; the lists of states below
 * rely on it.
 */
const states = () => {
  const { extcap, plugin, dll, profile } = status(setting);
  return [extcap, plugin, dll, profile].map(({ state }) => state);
};

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "pieces-"));
  vi.stubEnv("HOME", home);
  source = join(home, "carried");
  // An empty file is enough, because the branch is read from the folder made next and the program
  // is never run.
  const wireshark = write(join(home, FLATHUB, "bin/wireshark"), "");
  mkdirSync(join(home, FLATHUB, "lib/wireshark/plugins/4.6"), { recursive: true });
  // The first source folder does not exist until a test writes into it, so the second one normally
  // supplies everything.
  setting = { sources: [join(home, "updated"), source], wireshark };
});
afterEach(() => {
  vi.unstubAllEnvs();
  // Restores the real platform, without which the later tests would go on as Windows or macOS.
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

function carryAll(): void {
  inSource(`linux-${process.arch}/kelvane-extcap`, "program");
  inSource(`linux-${process.arch}/libKelvaneAPI.so.2`, "device library");
  inSource(`linux-${process.arch}/libusb-1.0.so.0`, "usb library");
  // Does not match the pattern for libraries, which have to start with "lib" and end in ".so" with
  // optional numbers, so it must not be copied.
  inSource(`linux-${process.arch}/notes.so.txt`, "no library");
  inSource("kelvane.lua", "dissector");
  inSource(
    process.arch === "arm64" ? "plugins-arm64/4.6/kelvane.so" : "plugins/4.6/kelvane.so",
    "x",
  );
  inSource("profile/preferences", "columns");
  inSource("profile/dfilter_buttons", "buttons");
  // Windows line ends on both sides show that the installed file is written with plain ones.
  inSource("profile/colorfilters.kelvane", "@ours@\r\n");
  write(join(home, FLATHUB, "share/wireshark/colorfilters"), "@theirs@\r\n");
}

describe.skipIf(!linux)("the pieces", () => {
  it("are installed, updated and removed", () => {
    carryAll();
    expect(states()).toEqual(["absent", "absent", "absent", "absent"]);
    // Removing what was never installed is a success with nothing done.
    expect(uninstall(undefined, setting)).toMatchObject({ ok: true, done: [], failed: [] });

    const words = ["extcap", "dissector", "timestamp plugin", "Kelvane profile"];
    const all = (what: string) => words.map((word) => `${word}: ${what}`);
    expect(install(undefined, setting)).toMatchObject({ ok: true, done: all("installed") });
    expect(states()).toEqual(["current", "current", "current", "current"]);
    // A second run finds everything equal and has to say so instead of reporting updates.
    expect(install(undefined, setting).done).toEqual(all("already up to date"));

    const extcaps = readdirSync(extcapDir()).sort();
    expect(extcaps).toEqual(["kelvane-extcap", "libKelvaneAPI.so.2", "libusb-1.0.so.0"]);
    const modes = extcaps.map((name) => statSync(join(extcapDir(), name)).mode & 0o777);
    // Only the program may be executable: Wireshark would take an executable library for another
    // capture program.
    expect(modes).toEqual([0o755, 0o644, 0o644]);
    expect(readFileSync(join(pluginsDir(), "4.6/epan/kelvane.so"), "utf8")).toBe("x");
    const colours = join(personalDir(), "profiles/Kelvane/colorfilters");
    // Our rules come first, followed by those Wireshark ships with.
    expect(readFileSync(colours, "utf8")).toBe("@ours@\n@theirs@\n");

    // The user's own rule replaces the shipped one behind ours. The profile still counts as
    // current, since ours stay in front.
    write(colours, "@ours@\n@the user's@\n");
    // The program itself is untouched; one differing library is enough to make the whole extcap
    // old.
    write(join(extcapDir(), "libusb-1.0.so.0"), "another");
    write(join(pluginsDir(), "kelvane.lua"), "another");
    expect(states()).toEqual(["old", "old", "current", "current"]);
    write(join(personalDir(), "profiles/Kelvane/preferences"), "another");
    // The changed preferences make the update necessary, and the user's colour rules have to
    // survive it.
    expect(install("profile", setting).done).toEqual(["Kelvane profile: updated"]);
    expect(readFileSync(colours, "utf8")).toBe("@ours@\n@the user's@\n");
    // With the user's rule in front of ours the order is wrong, and this alone makes the profile
    // old.
    write(colours, "@the user's@\n@ours@\n");
    expect(status(setting).profile.state).toBe("old");
    expect(install("extcap", setting)).toMatchObject({ ok: true, done: ["extcap: updated"] });
    expect(install(undefined, setting).done).toEqual([
      "extcap: already up to date",
      "dissector: updated",
      "timestamp plugin: already up to date",
      "Kelvane profile: updated",
    ]);

    // The capture library appears twice, once for each of the two files installed. The third name
    // that removal knows, "libKelvaneAPI.so", was not there and is not mentioned.
    expect(uninstall(undefined, setting).done).toEqual([
      "Kelvane profile: removed",
      "extcap: removed",
      "capture library: removed",
      "capture library: removed",
      "dissector: removed",
      "timestamp plugin: removed",
    ]);
    expect(states()).toEqual(["absent", "absent", "absent", "absent"]);
    expect(readdirSync(extcapDir())).toEqual([]);
  });

  it("say why they cannot be installed", () => {
    // The source folder is still empty. Each piece fails with its own reason, and one failure does
    // not stop the others.
    expect(install(undefined, setting)).toMatchObject({
      ok: false,
      done: [],
      failed: [
        "extcap: this build does not carry it",
        "dissector: this build does not carry it",
        "timestamp plugin: no build for Wireshark 4.6 in this Manager",
        "Kelvane profile: this build does not carry it",
      ],
    });
    setting.wireshark = null;
    expect(status(setting)).toMatchObject({
      wireshark: null,
      branch: null,
      dll: { state: "nowireshark", target: null },
    });
    // Only this piece depends on the branch, so it alone cannot do without Wireshark.
    expect(install("dll", setting).failed).toEqual([
      "timestamp plugin: needs Wireshark to be installed first",
    ]);
    // Without Wireshark the others wait for it in their places.
    carryAll();
    // This also creates ".local/lib/wireshark", in which the link below is placed; without it
    // symlinkSync would fail.
    expect(install("plugin", setting).done).toEqual(["dissector: installed"]);

    write(join(home, "in the way"), "");
    // A link to a plain file stands where the extcap folder should be, so the folder cannot be
    // created. The libraries are still tried after the program has failed, and each failure is
    // listed.
    symlinkSync(join(home, "in the way"), join(home, ".local/lib/wireshark/extcap"));
    const { ok, failed } = install("extcap", setting);
    expect(ok).toBe(false);
    expect(failed[0]).toMatch(/^extcap: .*EEXIST/);
    expect(failed[1]).toMatch(/^capture library: .*EEXIST/);
  });

  it("are replaced, never written into: neither a loaded file nor a link's target changes", () => {
    inSource("kelvane.lua", "new");
    const elsewhere = write(join(home, "mine.lua"), "mine");
    const target = join(pluginsDir(), "kelvane.lua");
    mkdirSync(pluginsDir(), { recursive: true });
    // The installed name is a link to a file of the user's. Writing through it would change that
    // file, whereas replacing the name leaves it alone.
    symlinkSync(elsewhere, target);
    expect(install("plugin", setting).done).toEqual(["dissector: updated"]);
    expect(readFileSync(elsewhere, "utf8")).toBe("mine");
    expect(lstatSync(target).isFile()).toBe(true);
    // The listing also shows that no temporary copy has stayed behind.
    expect(readdirSync(pluginsDir())).toEqual(["kelvane.lua"]);
  });

  it("come from the first folder that holds them", () => {
    inSource("kelvane.lua", "shipped");
    // Both folders now hold the file, and the one listed first in the setting wins.
    write(join(home, "updated/kelvane.lua"), "updated");
    install("plugin", setting);
    expect(readFileSync(join(pluginsDir(), "kelvane.lua"), "utf8")).toBe("updated");
  });
});

describe("Wireshark itself", () => {
  it("is the first candidate that exists", () => {
    const here = write(join(home, "wireshark"), "");
    // The last path exists too, so the result depends on the order and not merely on existence.
    expect(wiresharkFound([join(home, "absent"), here, home])).toBe(here);
    expect(wiresharkFound([join(home, "absent")])).toBeNull();
  });

  it.skipIf(!linux)("is looked for on the host from inside a sandbox, tshark last", () => {
    // Inside a sandbox the host's own programs get the prefix /run/host, while both Flathub
    // folders, the user's and the system's, keep their plain paths.
    vi.stubEnv("FLATPAK_ID", "com.example.manager");
    expect(wiresharkCandidates()).toEqual([
      "/run/host/usr/bin/wireshark",
      "/run/host/usr/local/bin/wireshark",
      join(home, FLATHUB, "bin/wireshark"),
      `/var/lib/${FLATHUB.replace(".local/share/", "")}/bin/wireshark`,
      "/run/host/usr/bin/tshark",
    ]);
  });

  it("is found on Windows by the registry, the program folders and the path", () => {
    vi.spyOn(process, "platform", "get").mockReturnValue("win32");
    // A shell script takes the place of reg.exe. It knows two of the registry values, fails for
    // every other query as for a missing key, and adds a line to "asked" each time it is called.
    const registry = write(
      join(home, "System32/reg.exe"),
      `#!/bin/sh
echo "$@" >> "${home}/asked"
case "$*" in
  *HKLM*App*Paths*/ve) printf '\\r\\nHKEY\\r\\n    (Default)    REG_SZ    "D:\\\\Net\\\\Wireshark.exe"\\r\\n' ;;
  *WOW6432Node*InstallLocation) printf '    InstallLocation    REG_EXPAND_SZ    E:\\\\Shark\\r\\n' ;;
  *) exit 1 ;;
esac
`,
    );
    chmodSync(registry, 0o755);
    // The registry program is looked for below this folder, so the script is run.
    vi.stubEnv("SystemRoot", home);
    vi.stubEnv("ProgramFiles", "C:\\Program Files");
    // The empty entry must yield no candidate, and "E:\Shark", which the registry has already
    // named, must not appear a second time.
    vi.stubEnv("PATH", `C:\\Tools;;E:\\Shark;${process.env.PATH}`);
    const expected = [
      "D:\\Net\\Wireshark.exe",
      "E:\\Shark\\Wireshark.exe",
      "C:\\Program Files\\Wireshark\\Wireshark.exe",
      "C:\\Tools\\Wireshark.exe",
    ];
    // What follows depends on the path of the machine that runs the test, so only the first four
    // are compared.
    expect(wiresharkCandidates().slice(0, 4)).toEqual(expected);
    // The second call must not ask the registry again: the five lines all come from the first.
    wiresharkCandidates();
    expect(readFileSync(join(home, "asked"), "utf8").trim().split("\n")).toHaveLength(5);
  });

  it("tells its branch by the newest folder of plugins", () => {
    vi.spyOn(process, "platform", "get").mockReturnValue("win32");
    const wireshark = join(home, "Wireshark.exe");
    // As text "4.9" would come after "4.10", but as numbers 10 is the newer. The name "5.x" is no
    // branch and must not win by its 5.
    for (const name of ["4.2", "4.10", "4.9", "5.x"]) {
      mkdirSync(join(home, "plugins", name), { recursive: true });
    }
    expect(wiresharkBranch(wireshark)).toBe("4.10");
    // The folder beside this path does not exist, which counts as having no branch and raises no
    // error.
    expect(wiresharkBranch(join(home, "none/Wireshark.exe"))).toBeNull();
  });
});

it("the timestamp plugin lies in a folder with a dash on macOS", () => {
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  // If none of the known plugin folders holds a branch, this script is run and its "4.6.2" gives
  // "4.6".
  const wireshark = write(join(home, "Wireshark"), "#!/bin/sh\necho Wireshark 4.6.2 '(v4.6.2)'\n");
  chmodSync(wireshark, 0o755);
  // The branch of what is installed here comes before what the program says.
  const branch = wiresharkBranch(wireshark) ?? "";
  // The source folder is named with the dot, as in "4.6", while the target below has "4-6".
  const source = inSource(`plugins-macos/${branch}/kelvane.so`, "plugin");
  const { dll, branches } = status({ ...setting, wireshark });
  const target = join(pluginsDir(), branch.replace(".", "-"), "epan/kelvane.so");
  expect(dll).toEqual({ state: "absent", source, target, branch });
  expect(branches).toEqual([branch]);
});
