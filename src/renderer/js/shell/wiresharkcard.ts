/** The maker's pieces for Wireshark: what is in place, and buttons to change it. */

import type { Done } from "../../../core/shared/bridge.ts";
import { messageOf } from "../../../core/shared/failure.ts";
import type {
  PieceStatus,
  WiresharkPiece,
  WiresharkStatus,
} from "../../../core/shared/wireshark.ts";
import { t } from "../i18n.ts";
import { listed } from "../phrases.ts";
import {
  cardTitle,
  el,
  help,
  messageLine,
  setText,
  switchInput,
  toggle,
  whileDisabled,
} from "../ui.ts";
import { perLanguage } from "./state.ts";

/**
 * The words stay English here and pass through t only when a row is drawn. A state that has no
 * entry is drawn with the words of "absent", but it gets no action from ACTIONS, which is looked
 * up by the real state.
 */
const WS_WORDS: Readonly<Record<PieceStatus["state"], readonly [words: string, dot: string]>> = {
  current: ["installed", "ok"],
  package: ["installed with Kelvane", "ok"],
  old: ["a different copy is installed", "warn"],
  absent: ["not installed", "warn"],
  missing: ["not in this build", "warn"],
  nowireshark: ["needs Wireshark to be installed first", "warn"],
};

const WS_HELP: Readonly<Record<WiresharkPiece, string>> = {
  extcap:
    "Puts the Kelvane in Wireshark's own list of interfaces, so a capture can be started from Wireshark and arrive with the device's hardware timestamps - the nanosecond the frame reached the tap, not the moment a driver got round to it. Without it Wireshark only sees the network adapter, and the timestamps are the host's.",
  plugin:
    'Reads what the Kelvane writes into a capture file beside the frames: how many frames each port received, kept and lost second by second, what the clock was doing - disciplined to a PPS, free running, which GPS fix - and the microburst detector\'s findings. Without it those blocks are still in the file, and Wireshark shows them as "unknown".',
  dll: "For a capture started on the Kelvane's own network adapter (not through the extcap) with \"timestamps in live capture\" on: the frames then carry the hardware timestamp with them, and this plugin puts it in the Time column in place of the host's. It is a compiled plugin, tied to the Wireshark version it was built for; the Manager carries one per Wireshark branch and installs the one matching the Wireshark it finds. Off by default in Wireshark: Preferences > Protocols > Kelvane > Decode timestamps for.",
  profile:
    'A Wireshark configuration profile named Kelvane: a Port column (A or B), the time to the nanosecond, a "Seen before" column (the time since the same frame was seen on another interface - two merged Kelvane captures, or the two ports of an inline Kelvane), filter buttons (port A, port B, drops, clock, microbursts, seen twice) and colours for what the Kelvane reports. Wireshark opened from the Manager stays in your own profile unless "Open Wireshark in it" is on; you can also choose it in Wireshark\'s status bar.',
};

/**
 * The order matters beyond the display: paintWireshark finds each row by its place in this list
 * and takes the label at index 2 for the timestamp plugin, and the card puts its switch into the
 * last row, the profile's. Moving an entry means changing those places too.
 */
const PIECES = [
  ["extcap", "Capture plugin (extcap)"],
  ["plugin", "Kelvane dissector (Lua)"],
  ["dll", "Timestamp plugin"],
  ["profile", "Kelvane profile"],
] as const;

/** What a piece's button does in each state; in the others there is nothing to do. */
const ACTIONS: Partial<Record<PieceStatus["state"], string>> = {
  absent: "Install",
  old: "Update",
  current: "Uninstall",
};

/**
 * The card starts without any status: the switch is hidden and off, and the rows have no state
 * text until paintWireshark fills them. say and paintWireshark ask wiresharkCard() for the parts
 * at each call instead of keeping them.
 */
export const wiresharkCard = perLanguage(() => {
  const rows = PIECES.map(([key, name]) => pieceRow(key, name));
  const inProfile = toggle("Open Wireshark in it", false, (on) => void useProfile(on));
  inProfile.hidden = true;
  // The switch belongs to the profile, so it goes into that row, in front of its state text.
  rows.at(-1)?.state.before(inProfile);
  const note = messageLine();
  // The button's text and title arrive translated or not, as the caller gave them; what ask
  // answers or throws is turned into the card's note by opening.
  const action = (text: string, title: string | null, ask: () => Promise<Done | null>) => {
    const button = el("button", { type: "button", text, title });
    button.addEventListener("click", () => whileDisabled(button, () => opening(ask)));
    return button;
  };
  const root = el(
    "section",
    { class: "pieces" },
    cardTitle("Wireshark"),
    rows.map(({ row }) => row),
    el(
      "div",
      { class: "actions" },
      action("Open a capture in Wireshark…", null, () => kelvane.wiresharkOpenFile({})),
      action(
        "Merge captures…",
        "Two or more captures merged by time and opened in Wireshark: two Kelvanes on GPS time, and the time each frame took from one to the other",
        merge,
      ),
    ),
    note,
  );
  return { root, rows, inProfile, note };
});

/**
 * Each row keeps its own installed flag. draw sets it and the click handler reads it at the moment
 * of the click, so the same button uninstalls a piece last drawn as "current" and installs or
 * updates it in the other states.
 */
function pieceRow(key: WiresharkPiece, name: string) {
  const dot = el("span", { class: "dot" });
  const label = el("span", { text: name });
  const state = el("span", { class: "piece-state" });
  const button = el("button", { type: "button", class: "unknown" });
  const row = el("div", { class: "piece" }, dot, label, help(WS_HELP[key]), state, button);
  let installed = false;
  button.addEventListener("click", () => whileDisabled(button, () => change(key, installed)));
  return {
    row,
    label,
    state,
    // Given words replace the usual ones and are shown as they are, so the caller must have
    // translated them.
    draw(piece: PieceStatus, words?: string) {
      const [usual, kind] = WS_WORDS[piece.state] ?? WS_WORDS.absent;
      dot.className = `dot ${kind}`;
      setText(state, words ?? t(usual));
      const action = ACTIONS[piece.state];
      installed = piece.state === "current";
      // For example, "old" has an action and is not installed, so its button is "primary";
      // "current" gets no class; "package" has no action and gets "unknown".
      button.className = !action ? "unknown" : installed ? "" : "primary";
      // Without an action the former text stays on the button, and only the class "unknown" tells
      // the difference.
      if (action) setText(button, t(action));
    },
  };
}

function say(text: string, failed = false): void {
  wiresharkCard().note.say(text, failed ? "bad" : null);
}

/**
 * Paints before it speaks, because paintWireshark may write a standing note of its own, which
 * would otherwise replace the result. Done and failed lines are shown together: one of each reads
 * "a - b", marked as bad unless the answer is ok.
 */
async function change(key: WiresharkPiece, installed: boolean): Promise<void> {
  try {
    const answer = await (installed
      ? kelvane.wiresharkUninstall(key)
      : kelvane.wiresharkInstall(key));
    paintWireshark(answer.status);
    say([...answer.done, ...answer.failed].join(" - "), !answer.ok);
  } catch (error) {
    // A call that throws brings no status, so the rows stay as they were last drawn.
    say(messageOf(error), true);
  }
}

/**
 * An error together with a file means there is still something to use, so the message is extended
 * by the file's place. Null, a success, or an error without a file goes on unchanged to opening.
 */
async function merge(): Promise<Done | null> {
  const answer = await kelvane.wiresharkMerge();
  if (!answer?.error || !answer.file) return answer;
  const { error, file } = answer;
  return { error: t("{error}. The merged captures are in {file}", { error: t(error), file }) };
}

/**
 * A null answer leaves the note as it stands, while an answer without an error empties it, which
 * also removes an earlier refusal.
 */
async function opening(ask: () => Promise<Done | null>): Promise<void> {
  try {
    const answer = await ask();
    if (answer) say(answer.error ? t(answer.error) : "", !!answer.error);
  } catch (error) {
    say(messageOf(error), true);
  }
}

async function useProfile(on: boolean): Promise<void> {
  // A failed call becomes null, which paintWireshark ignores, so the switch stays where the user
  // put it until a later status sets it.
  paintWireshark(await kelvane.wiresharkUseProfile(on).catch(() => null)); // the next one tells
}

export async function refreshWireshark(): Promise<void> {
  paintWireshark(await kelvane.wiresharkStatus().catch(() => null)); // asked again soon
}

/**
 * Brings the rows, the switch and the note in line with one status. Null changes nothing, so a
 * failed query keeps the last known picture.
 */
function paintWireshark(status: WiresharkStatus | null): void {
  if (!status) return;
  const { rows, inProfile, note } = wiresharkCard();
  const { branch: v, branches } = status;
  PIECES.forEach(([key], place) => {
    const piece = status[key];
    // Only the timestamp plugin depends on the Wireshark branch, so for it "missing" is explained
    // by the branch found and the branches carried; a dash stands in where either is unknown or
    // empty.
    const noBuild = key === "dll" && piece?.state === "missing";
    const list = listed(...branches) || "-";
    const words = noBuild
      ? t("no build for Wireshark {v} in this Manager (carried: {list})", { v: v ?? "-", list })
      : undefined;
    // A piece that the status leaves out keeps its row as it was.
    if (piece) rows[place]?.draw(piece, words);
  });
  const named = v ? t("Timestamp plugin (Wireshark {v})", { v }) : t("Timestamp plugin");
  const dll = rows[2]?.label;
  if (dll) setText(dll, named);
  // The switch shows only while the profile is "current" or "old"; a status without a profile
  // hides it as well.
  inProfile.hidden = !["current", "old"].includes(status.profile?.state);
  switchInput(inProfile).checked = status.useProfile;

  // Only a later say from a button's action replaces it, since painting stops here for as long as
  // the note is bad.
  if (note.classList.contains("bad")) return; // what was refused stays readable
  // The profile is not asked for below, so "everything" means the two plugins and the dissector.
  // If Wireshark is found but one of these is not in place, the earlier note stays.
  const inPlace = ({ state }: PieceStatus) => state === "current" || state === "package";
  if (!status.wireshark) {
    say(
      t(
        "Wireshark was not found on this machine - the capture plugin and the dissector can be put in place anyway, and it will find them when it is installed.",
      ),
    );
  } else if ([status.extcap, status.plugin, status.dll].every(inPlace)) {
    say(t("Everything is in place. Wireshark loads them when it starts."));
  }
}
