/** Frames as a tree of protocols beside their bytes, each pointing at the other, and both editable. */

import { resolvePath } from "../fieldcols.ts";
import type { LayerEdit } from "../frameedit.ts";
import { removeTcpOption } from "../headers.ts";
import { t } from "../i18n.ts";
import { contextMenu, el, type MenuItem, setText, subtitle } from "../ui.ts";
import { type Application, applicationsOf, type FrameTemplate } from "./applications.ts";
import { createBytePane } from "./bytepane.ts";
import { createEditing, type EditedFrame, type EditKind } from "./editing.ts";
import { editLayers } from "./edits.ts";
import { fieldMenu } from "./fieldmenu.ts";
import { dissected, imageOf, noteOf, type ShownFrame, type ViewedFrame } from "./frames.ts";
import { layerMenu } from "./layermenu.ts";
import { isLayer, isSaid } from "./line.ts";
import { type MergedNode, mergeLayers } from "./merge.ts";
import { createTree } from "./tree.ts";
import { type Wrap, wrapAll } from "./wraps.ts";

export interface PacketViewOptions {
  /** Takes the frames of an edit. The view shows them once it is given them again. */
  readonly onEdit: (edited: readonly EditedFrame[], kind: EditKind) => void;
  readonly wrap: Wrap;
  /** The ready-made frames, whose payloads are offered as applications; null without an answer. */
  readonly payloads: () => Promise<readonly FrameTemplate[] | null>;
  /** Makes the field at a path a column of the frame table. */
  readonly addColumn: (path: string) => void;
}

export interface PacketView {
  readonly root: HTMLElement;
  /** For the heading of the card that the view is in. */
  readonly controls: HTMLElement;
  show(frames: readonly ViewedFrame[]): void;
  keepChecksums(): boolean;
}

/** Merging more takes longer than anybody waits. */
const MAX_FRAMES = 500;

const TCP_OPTION = /^\/tcp(#\d+)?\/options\/(opt\d+|nop\d+|eol)(#\d+)?$/;

/** The sections with a line between them. */
const menuOf = (sections: readonly (readonly MenuItem[])[]): MenuItem[] =>
  sections
    .filter(({ length }) => length > 0)
    .flatMap((section, place) => (place > 0 ? [null, ...section] : section));

export function createPacketView(options: PacketViewOptions): PacketView {
  const { onEdit, wrap, payloads, addColumn } = options;
  const editing = createEditing(onEdit);
  const { message } = editing;
  const note = subtitle("");
  let applications: readonly Application[] = [];
  let asked = false;
  /** Will show the tree. */
  let due: ReturnType<typeof setTimeout> | undefined;

  const tree = createTree({
    editing,
    onLight(nodes, to) {
      pane.light(nodes.flatMap(({ start, len }) => (start === null ? [] : { start, len })));
      if (to && to.start !== null) pane.reveal(to.start);
    },
    openMenu: (node, x, y) => contextMenu(menuOf(sectionsFor(node)), x, y),
  });
  const pane = createBytePane({ editing, copy, onHover: tree.point });
  const panes = el("div", { class: "packet-panes" }, tree.root, pane.root);

  async function copy(text: string): Promise<void> {
    const copied = await navigator.clipboard.writeText(text).then(
      () => true,
      () => false,
    );
    message.say(copied ? t("copied") : t("could not copy"), copied ? null : "bad");
  }

  const operate = (operation: (frame: ShownFrame) => LayerEdit) =>
    editing.take(editLayers(editing.frames, operation), "header");

  async function encapsulate(kind: string): Promise<void> {
    const { frames } = editing;
    const edit = await wrapAll(frames, kind, wrap);
    // others are shown by now, or these have been edited: the answers are not for them
    if (frames === editing.frames) editing.take(edit, "header");
  }

  function removeOption(path: string): void {
    operate((frame) => {
      const option = resolvePath(dissected(frame), path);
      const { bytes, raw } = frame;
      return option ? removeTcpOption(bytes, option.start, option.len, { raw }) : { error: "none" };
    });
  }

  function sectionsFor(node: MergedNode): readonly (readonly MenuItem[])[] {
    const { frames } = editing;
    const { path } = node;
    if (TCP_OPTION.test(path)) {
      return [[{ label: "Remove this option", onPick: () => removeOption(path) }]];
    }
    const folding: MenuItem[] = [
      { label: "Expand all", onPick: () => tree.unfoldAll(true) },
      { label: "Collapse all", onPick: () => tree.unfoldAll(false) },
    ];
    if (isSaid(node)) return [folding];
    const sections = isLayer(node)
      ? layerMenu(node, { frames, applications, operate, encapsulate })
      : fieldMenu(node, {
          frames,
          // by the path: other frames may be shown by the time that an entry is picked
          type: (text) => tree.type(path, text),
          edit: () => tree.edit(path),
          copy,
          addColumn,
        });
    return [...sections, folding];
  }

  /** What many frames have in common takes its time: the bytes are seen first. */
  function showTree(): void {
    if (due === undefined) return;
    clearTimeout(due);
    due = undefined;
    tree.show(mergeLayers(editing.frames.map(dissected)), editing.takeNext());
  }
  // what is done to a line is meant for the frames as they are
  for (const input of ["keydown", "mousedown"]) tree.root.addEventListener(input, showTree, true);

  async function askForApplications(): Promise<void> {
    if (asked) return;
    asked = true;
    const templates = await payloads();
    asked = templates !== null;
    applications = applicationsOf(templates ?? []);
  }

  function show(given: readonly ViewedFrame[]): void {
    const numbered = given.map((frame, i) => ({ ...frame, i }));
    const frames = numbered.filter(({ bytes }) => bytes.length > 0);
    const shown = frames.slice(0, MAX_FRAMES);
    const image = imageOf(shown);
    editing.show(shown);
    panes.hidden = shown.length === 0;
    setText(
      note,
      shown.length > 0
        ? noteOf(shown, image, frames.length)
        : t("Select frames in the table to see them dissected."),
    );
    pane.show(image);
    clearTimeout(due);
    due = setTimeout(showTree);
    if (shown.length > 0) void askForApplications();
  }
  show([]);

  return {
    root: el("div", { class: "packetview" }, note, message, panes),
    controls: editing.controls,
    show,
    keepChecksums: editing.keepChecksums,
  };
}
