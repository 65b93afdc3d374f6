/** The protocols and their fields: unfolded, pointed at and typed, by pointer and by keyboard. */

import { FIELD_DRAG } from "../fieldcols.ts";
import { t } from "../i18n.ts";
import { el } from "../ui.ts";
import type { Editing } from "./editing.ts";
import { type Next, typedNode, typeField } from "./edits.ts";
import { openFieldEditor } from "./fieldeditor.ts";
import { createLine, isBit, type TreeLine, typedText } from "./line.ts";
import { DIVERGE_PATH, type MergedNode, unfolds } from "./merge.ts";

export interface Tree {
  readonly root: HTMLElement;
  /** Shows what an edit wants to be seen, besides what was unfolded before. */
  show(nodes: readonly MergedNode[], next: Next): void;
  /** Points at the line that holds a byte; at none for null. */
  point(place: number | null): void;
  /** Opens the box in which the field at a path is typed, or types it. */
  edit(path: string): void;
  type(path: string, text: string): void;
  unfoldAll(on: boolean): void;
}

interface TreeOptions {
  readonly editing: Editing;
  /** The nodes whose bytes are lit, and the one among them that was just gone to. */
  readonly onLight: (nodes: readonly MergedNode[], to: MergedNode | null) => void;
  readonly openMenu: (node: MergedNode, x: number, y: number) => void;
}

const above = (path: string) => path.slice(0, path.lastIndexOf("/"));

let trees = 0;

export function createTree({ editing, onLight, openMenu }: TreeOptions): Tree {
  const id = `packet-tree-${++trees}`;
  const root = el("div", {
    class: "scroll packet-tree",
    tabindex: 0,
    role: "tree",
    "aria-label": t("Protocols"),
  });
  const open = new Set<string>();
  let nodes: readonly MergedNode[] = [];
  let lines: TreeLine[] = [];
  /** Its bytes stay lit. */
  let pinned: MergedNode | null = null;
  let hovered: MergedNode | null = null;
  /** The path of the line that the keyboard is on. */
  let cursor = "";
  let closeEditor: (() => void) | null = null;

  const lineAt = (path: string) => lines.find(({ node }) => node.path === path);
  const lineOf = ({ target }: Event) =>
    lines.find((line) => target instanceof Node && line.root.contains(target));

  const isSet = (node: MergedNode) => !node.varies && typedText(node, editing.frames) === "1";
  const type = (node: MergedNode, text: string) =>
    editing.take(typeField(editing.frames, node, text), "field");

  function drawLevel(level: readonly MergedNode[], depth: number): void {
    for (const node of level) {
      const unfolded = unfolds(node) ? open.has(node.path) : null;
      const bit = isBit(node) && !node.varies ? isSet(node) : null;
      const line = createLine(node, { depth, open: unfolded, bit }, (on) => {
        if (!type(node, on ? "1" : "0")) draw();
      });
      line.root.id = `${id}-${lines.length}`;
      lines.push(line);
      if (unfolded) drawLevel(node.children, depth + 1);
    }
  }

  function draw(): void {
    closeEditor?.();
    lines = [];
    drawLevel(nodes, 0);
    root.replaceChildren(...lines.map((line) => line.root));
    hovered = document.activeElement === root ? (lineAt(cursor)?.node ?? null) : null;
    mark();
  }

  function mark(to: MergedNode | null = null): void {
    for (const { node, root: line } of lines) {
      line.classList.toggle("hot", node === hovered);
      line.classList.toggle("sel", node === pinned);
      line.ariaSelected = String(node === pinned);
    }
    root.setAttribute("aria-activedescendant", lineAt(cursor)?.root.id ?? "");
    onLight(
      [hovered, pinned].filter((node) => node !== null),
      to,
    );
  }

  function hover(node: MergedNode | null): void {
    if (node === hovered) return;
    hovered = node;
    mark();
  }

  /** Scrolls as little as it takes, and nothing but the tree. */
  function reveal({ root: { offsetTop, offsetHeight } }: TreeLine): void {
    const least = offsetTop + offsetHeight - root.clientHeight;
    root.scrollTop = Math.max(least, Math.min(root.scrollTop, offsetTop));
  }

  function goTo(line: TreeLine | undefined): void {
    if (!line) return;
    cursor = line.node.path;
    hovered = line.node;
    reveal(line);
    mark(line.node);
  }

  function fold(node: MergedNode, on: boolean): void {
    const { path } = node;
    if (!unfolds(node) || open.has(path) !== on) return;
    if (on) open.delete(path);
    else open.add(path);
    draw();
  }

  /** What a click does: a bit is set or cleared, and any other line stays lit or no longer. */
  function choose(node: MergedNode): void {
    cursor = node.path;
    if (isBit(node)) {
      type(node, isSet(node) ? "0" : "1");
      return;
    }
    pinned = node === pinned ? null : node;
    mark(pinned);
  }

  function edit(path: string): void {
    const line = lineAt(path);
    if (!line || closeEditor || !typedNode(line.node)) return;
    const { node } = line;
    cursor = path;
    closeEditor = openFieldEditor(line, editing.frames, {
      onEnter: (text) => type(node, text),
      onClose(byKey) {
        closeEditor = null;
        editing.message.say("");
        if (byKey) root.focus({ preventScroll: true });
      },
    });
    reveal(line);
  }

  function menuBelow({ node, text }: TreeLine): void {
    const { left, bottom } = text.getBoundingClientRect();
    openMenu(node, left, bottom);
  }

  /** What a key does on the line of that place. */
  const keys: Readonly<Record<string, (line: TreeLine, at: number) => void>> = {
    ArrowDown: (_, at) => goTo(lines[at + 1]),
    ArrowUp: (_, at) => goTo(lines[at - 1]),
    Home: () => goTo(lines[0]),
    End: () => goTo(lines.at(-1)),
    ArrowRight({ node }, at) {
      if (open.has(node.path)) goTo(lines[at + 1]);
      else fold(node, false);
    },
    ArrowLeft({ node }) {
      if (open.has(node.path)) fold(node, true);
      else goTo(lineAt(above(node.path)));
    },
    " ": ({ node }) => choose(node),
    Enter(line) {
      if (isBit(line.node)) choose(line.node);
      else if (typedNode(line.node)) edit(line.node.path);
      else menuBelow(line);
    },
  };
  root.addEventListener("keydown", (event) => {
    const { target, key, ctrlKey, altKey, metaKey } = event;
    const at = Math.max(
      0,
      lines.findIndex(({ node }) => node.path === cursor),
    );
    const [act, line] = [keys[key], lines[at]];
    if (target !== root || ctrlKey || altKey || metaKey || !act || !line) return;
    event.preventDefault();
    act(line, at);
  });
  root.addEventListener("focus", () => {
    if (root.matches(":focus-visible")) goTo(lineAt(cursor) ?? lines[0]);
  });
  root.addEventListener("mouseover", (event) => {
    const line = lineOf(event);
    if (line) hover(line.node);
  });
  root.addEventListener("mouseleave", () => hover(null));

  const isOn = ({ target }: Event, part: string) =>
    target instanceof Element && target.closest(part) !== null;

  root.addEventListener("click", (event) => {
    const node = lineOf(event)?.node;
    if (!node || closeEditor || isOn(event, ".toggle")) return;
    if (isOn(event, ".unfold")) fold(node, open.has(node.path));
    else if (event.detail < 2) choose(node); // or the other half of a double click
  });
  root.addEventListener("dblclick", (event) => {
    const node = lineOf(event)?.node;
    if (node && !isBit(node) && !isOn(event, ".unfold, .toggle")) edit(node.path);
  });
  root.addEventListener("contextmenu", (event) => {
    if (closeEditor) return;
    event.preventDefault();
    const line = lineOf(event) ?? lineAt(cursor);
    if (!line) return;
    cursor = line.node.path;
    if (event.button === 2) openMenu(line.node, event.clientX, event.clientY);
    else menuBelow(line); // by the menu key
  });
  root.addEventListener("dragstart", (event) => {
    const path = lineOf(event)?.node.path;
    event.dataTransfer?.setData(FIELD_DRAG, JSON.stringify({ path }));
    if (event.dataTransfer) event.dataTransfer.effectAllowed = "copy";
  });

  /** The deepest line shown whose bytes hold this one. */
  function holderOf(place: number): TreeLine | undefined {
    let found: MergedNode | undefined;
    let level = nodes;
    while (level.length > 0) {
      const holder = level.find(
        ({ start, len }) => start !== null && start <= place && place < start + len,
      );
      if (!holder) break;
      found = holder;
      level = open.has(holder.path) ? holder.children : [];
    }
    return found && lineAt(found.path);
  }

  return {
    root,
    show(given, { focus, open: wanted }) {
      nodes = given;
      pinned = null;
      if (nodes.at(-1)?.path === DIVERGE_PATH) open.add(DIVERGE_PATH);
      for (let path = above(focus ?? ""); path !== ""; path = above(path)) open.add(path);
      if (wanted) open.add(wanted);
      draw();
      if (focus) edit(focus);
      const opened = wanted && lineAt(wanted);
      if (opened) {
        pinned = opened.node;
        reveal(opened);
        mark(pinned);
      }
    },
    point(place) {
      const line = place === null ? undefined : holderOf(place);
      if (line) reveal(line);
      hover(line?.node ?? null);
    },
    edit,
    type(path, text) {
      const line = lineAt(path);
      if (line) type(line.node, text);
    },
    unfoldAll(on) {
      const unfold = (level: readonly MergedNode[]) => {
        for (const { path, children } of level) {
          if (children.length > 0) open.add(path);
          unfold(children);
        }
      };
      if (on) unfold(nodes);
      else open.clear();
      draw();
    },
  };
}
