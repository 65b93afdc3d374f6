/** The frames as the view's edits leave them, until the caller shows it his own again. */

import { fixChecksums } from "../dissect.ts";
import { t } from "../i18n.ts";
import { readStored, writeStored } from "../storage.ts";
import { el, type MessageLine, messageLine, setTip, switchInput, toggle } from "../ui.ts";
import type { Edit, Next } from "./edits.ts";
import type { ShownFrame } from "./frames.ts";

/** `hex` is one typed digit: for the user, a run of them is one edit. `fix` is of checksums alone. */
export type EditKind = "field" | "hex" | "insert" | "delete" | "header" | "fix";

export interface EditedFrame {
  /** Its place among the frames that the view was given. */
  readonly i: number;
  readonly bytes: Uint8Array;
  /** How many of them stand before the MAC header. */
  readonly raw: number;
}

export interface Editing {
  /** Replaced by each edit and by each show: who waited for something sees by that what is new. */
  readonly frames: readonly ShownFrame[];
  show(frames: readonly ShownFrame[]): void;
  /** Puts an edit into force, or says why there is none. Answers whether it was taken. */
  take(edit: Edit | string, kind: EditKind): boolean;
  /** What the last edit wants to be seen; asked once. */
  takeNext(): Next;
  keepChecksums(): boolean;
  /** Says why an edit was not taken. */
  readonly message: MessageLine;
  readonly controls: HTMLElement;
}

const KEEP_KEY = "kv.pv.keepChecksums";
const KEEP_TIP =
  "After every edit in the tree or the bytes, write again every checksum the dissection can check - IPv4 headers, TCP, UDP, ICMP, ICMPv6, the inner ones of a tunnel, the FCS of a raw frame. A checksum you typed yourself stays as typed.";

export function createEditing(
  onEdit: (edited: readonly EditedFrame[], kind: EditKind) => void,
): Editing {
  const message = messageLine();
  let frames: readonly ShownFrame[] = [];
  let next: Next = {};

  const keep = toggle("Keep checksums correct", readStored(KEEP_KEY) !== "0", (on) =>
    writeStored(KEEP_KEY, on ? "1" : "0"),
  );
  setTip(keep, t(KEEP_TIP));
  const keepChecksums = () => switchInput(keep).checked;

  function take(edit: Edit | string, kind: EditKind): boolean {
    if (typeof edit === "string") {
      message.say(edit, "bad");
      return false;
    }
    if (edit.changes.length === 0) return false;
    message.say("");
    const edited = [...frames];
    for (const { place, data, sites, keep, ...form } of edit.changes) {
      const frame = { ...(frames[place] as ShownFrame), ...form };
      const bytes = keepChecksums() ? fixChecksums(data, { ...frame, sites, keep }) : data;
      edited[place] = { ...frame, bytes };
    }
    frames = edited;
    next = edit;
    onEdit(
      edit.changes.map(({ place }) => edited[place] as ShownFrame),
      kind,
    );
    return true;
  }

  function fixAll(): void {
    const changes = frames.map((frame, place) => ({
      place,
      data: fixChecksums(frame.bytes, frame),
    }));
    take({ changes }, "fix");
  }
  const controls = el(
    "div",
    { class: "packet-controls", hidden: true },
    keep,
    el("button", {
      type: "button",
      text: "Fix checksums",
      title: "Write every checksum of the shown frames again now",
      onclick: fixAll,
    }),
  );

  return {
    get frames() {
      return frames;
    },
    show(given) {
      frames = given;
      message.say("");
      controls.hidden = given.length === 0;
    },
    take,
    takeNext() {
      const taken = next;
      next = {};
      return taken;
    },
    keepChecksums,
    message,
    controls,
  };
}
