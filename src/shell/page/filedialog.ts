/** The file dialog, drawn over the page: files to open, a name to save under, or a folder. */

import { messageOf } from "../../core/shared/failure.ts";
import { make } from "./element.ts";
import styles from "./filedialog.css";
import { createFileList } from "./filelist.ts";
import type { Entry, FileDialogRequest, Listing, Place, Target } from "./messages.ts";
import type { Port } from "./port.ts";
import { say } from "./words.ts";

type KeyHandler = (event: KeyboardEvent) => void;

/** The topmost dialog alone hears keys: the page under it must not act on them. */
const open: KeyHandler[] = [];

// Listens on the window in the capture phase, so it runs before handlers on the page's elements.
// Only the spreading of the event is stopped: the browser's default, such as typing a letter,
// still happens unless the handler prevents it.
addEventListener(
  "keydown",
  (event) => {
    const top = open.at(-1);
    if (!top) return;
    event.stopImmediatePropagation();
    top(event);
  },
  true,
);

/** Shows a dialog in the browser's top layer. The answer takes it away again. */
function present(content: HTMLDialogElement, onKey: KeyHandler, onCancel: () => void): () => void {
  const host = make("div");
  // The shadow root keeps the page's style rules off the dialog, and the dialog's own off the
  // page.
  const root = host.attachShadow({ mode: "open" });
  // A sheet made by code is the only kind that the page's content policy lets in.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(styles);
  root.adoptedStyleSheets = [sheet];
  root.append(content);
  // Taken before the dialog gets the focus, so that the returned function can give it back.
  const before = document.activeElement;
  document.body.append(host);
  open.push(onKey);
  content.addEventListener("cancel", (event) => {
    // Escape would otherwise close the dialog without an answer, and leave its host and key
    // handler behind.
    event.preventDefault();
    onCancel();
  });
  // Works only on an element that is in the document, so the host is appended first.
  content.showModal();
  return () => {
    // Looked up by handler, not popped, so a dialog takes away its own entry. A second call finds
    // none and removes nothing.
    const place = open.indexOf(onKey);
    if (place >= 0) open.splice(place, 1);
    host.remove();
    if (before instanceof HTMLElement) before.focus();
  };
}

/**
 * Leaves Enter and Escape to the browser's form and dialog, while its place on top of `open` keeps
 * keys from the file dialog below.
 */
const ignoreKey: KeyHandler = () => {};

/** A question above the dialog, with a field to fill in when `field` is given. */
function ask(question: {
  title: string;
  body?: string;
  confirm: string;
  field?: string;
}): Promise<string | null> {
  const { title, body, confirm, field } = question;
  // Null is a cancelled question. One without a field confirms with an empty string, so callers
  // must compare with null and not test for truth.
  return new Promise((resolve) => {
    const input = make("input", { type: "text", "aria-label": title, value: field });
    const cancel = make("button", { type: "button" }, say("Cancel"));
    const form = make(
      "form",
      { method: "dialog" },
      make("h2", {}, title),
      ...(body ? [make("p", {}, body)] : []),
      ...(field === undefined ? [] : [input]),
      make("footer", {}, cancel, make("button", { class: "primary" }, confirm)),
    );
    const answer = (value: string | null) => {
      // `leave` is assigned further down; this runs only from events, which come after that.
      leave();
      resolve(value);
    };
    const box = make("dialog", { class: "question", "aria-label": title }, form);
    const leave = present(box, ignoreKey, () => answer(null));
    cancel.addEventListener("click", () => answer(null));
    form.addEventListener("submit", (event) => {
      event.preventDefault();
      // A blank field keeps the question open. Without a field any submit counts.
      if (field === undefined || input.value.trim()) answer(input.value.trim());
    });
    if (field !== undefined) input.select();
  });
}

/**
 * `load` brings a new `listing`, the list reports its selection into `chosen`, and `accept` turns
 * the typed text or the selection into an `answer`, which closes the dialog and tells the shell.
 */
export function showFileDialog(port: Port, request: FileDialogRequest): void {
  const { kind, several, filters, locale } = request;
  const title = say(request.title);
  // Stands in until the first load is answered, so that `listing.folder` has a value from the
  // start.
  let listing: Listing = { folder: request.folder, trail: [], places: [], entries: [] };
  let chosen: readonly Entry[] = [];
  let loads = 0;

  const trail = make("nav", { class: "trail", "aria-label": say("Folder") });
  const places = make("nav", { class: "places", "aria-label": say("Places") });
  const complaint = make("p", { class: "complaint", role: "alert" });
  const name = make("input", {
    type: "text",
    id: "name",
    value: request.name,
    spellcheck: "false",
  });
  const filter = make("select", { "aria-label": say("File type") });
  filter.append(
    ...filters.map(({ name: label, extensions }, index) =>
      make("option", { value: index }, filterText(label, extensions)),
    ),
  );
  const newFolder = make("button", { type: "button" }, say("New folder"));
  const cancel = make("button", { type: "button" }, say("Cancel"));
  const confirm = make("button", { type: "button", class: "primary" }, say(request.confirm));
  const files = createFileList({
    several,
    locale,
    onSelect(entries) {
      chosen = entries;
      const [first] = entries;
      // `accept` looks at the field before the selection, so a path typed earlier must go when an
      // entry is selected. When saving, a selected file lends its name, and a selected folder
      // leaves the name as it is.
      if (kind !== "save") name.value = "";
      else if (first && !first.isFolder) name.value = first.name;
      refresh();
    },
    onOpen: (entry) => (entry.isFolder ? go(entry.path) : accept()),
  });

  const dialog = make(
    "dialog",
    { class: "browse", "aria-label": title },
    make("header", {}, make("h2", {}, title), trail, ...(kind === "open" ? [] : [newFolder])),
    make("div", { class: "middle" }, places, files.element),
    complaint,
    make(
      "footer",
      {},
      make("label", { for: "name" }, say(kind === "save" ? "Name" : "Path")),
      name,
      ...(kind === "folder" ? [] : [filter]),
      cancel,
      confirm,
    ),
  );

  // Draws everything from one listing. The selection is dropped with the old entries.
  function show(next: Listing): void {
    listing = next;
    chosen = [];
    complaint.textContent = "";
    trail.replaceChildren(...next.trail.map((place) => placeButton(place, next.folder)));
    // Scrolls a long trail to its end, where the current folder is.
    trail.scrollLeft = trail.scrollWidth;
    // The names of places are the shell's own words and get translated; those in the trail are
    // real folder names and do not.
    const named = next.places.map(({ name: place, path }) => ({ name: say(place), path }));
    places.replaceChildren(...named.map((place) => placeButton(place, next.folder)));
    files.show(next.entries.filter(isOffered));
    refresh();
  }

  function placeButton({ name: label, path }: Place, current: string): HTMLElement {
    const button = make("button", { type: "button", title: path }, label);
    if (path === current) button.setAttribute("aria-current", "true");
    button.addEventListener("click", () => go(path));
    return button;
  }

  // The value of an option is its index in `filters`.
  const wanted = () => filters[Number(filter.value)]?.extensions ?? ["*"];

  function isOffered(entry: Entry): boolean {
    // Folders stay whatever the filter says, or there would be no way down through them.
    if (entry.isFolder) return true;
    if (kind === "folder") return false;
    return wanted().some((ending) => hasEnding(entry.name, ending));
  }

  function refresh(): void {
    // Saving needs a name; opening needs a typed path or a selection. Choosing a folder is
    // possible at any time, since the folder on show counts when nothing is selected.
    confirm.disabled = !name.value.trim() && (kind === "save" || (kind === "open" && !chosen[0]));
  }

  async function attempt(work: () => Promise<void>): Promise<void> {
    try {
      await work();
    } catch (error) {
      // Stays until the next `show`. The listing is untouched, so the user can go on from the same
      // folder.
      complaint.textContent = messageOf(error);
    }
  }

  /** Shows the folder that the call answers, unless another one is wanted by then. */
  const load = (method: string, payload: unknown) =>
    attempt(async () => {
      loads += 1;
      // If load 1 is slow and the user starts load 2, `loads` is 2 when answer 1 arrives: it is
      // neither shown nor ends the busy state, which belongs to load 2 now.
      const own = loads;
      dialog.ariaBusy = "true";
      try {
        const next = (await port.call(method, payload)) as Listing;
        if (own === loads) show(next);
      } finally {
        if (own === loads) dialog.ariaBusy = "false";
      }
    });

  async function go(path: string): Promise<void> {
    await load("list", path);
    // When saving, the focus is left alone, so the name can be typed on.
    if (kind !== "save") files.list.focus();
  }

  const accept = () =>
    attempt(async () => {
      if (kind === "save") return acceptName();
      // Typed text goes before the selection. After it, a folder dialog answers with the selected
      // folder or the one on show, while an open dialog enters a folder that is selected first and
      // otherwise answers with the selected files.
      if (name.value.trim()) return acceptPath();
      if (kind === "folder") return answer([chosen[0]?.path ?? listing.folder]);
      const [first] = chosen;
      if (first?.isFolder) return go(first.path);
      const paths = chosen.filter((entry) => !entry.isFolder).map((entry) => entry.path);
      if (paths.length > 0) answer(paths);
    });

  const look = (text: string) =>
    port.call("look", { folder: listing.folder, text }) as Promise<Target>;

  async function acceptPath(): Promise<void> {
    const target = await look(name.value);
    const isWanted = target.kind === (kind === "folder" ? "folder" : "file");
    if (isWanted) return answer([target.path]);
    // The error ends in `attempt`, which shows it as the complaint and keeps the dialog open.
    if (target.kind !== "folder")
      throw new Error(say("“{name}” was not found.", { name: target.name }));
    // Left in the field, the text would be looked up again by the next `accept`, this time from
    // the new folder.
    name.value = "";
    return go(target.path);
  }

  async function acceptName(): Promise<void> {
    const text = name.value.trim();
    if (!text) return;
    let target = await look(text);
    // Checked before an ending is added, so the name of an existing folder leads into it.
    if (target.kind === "folder") return go(target.path);
    const endings = wanted();
    const hasOne = endings.some((ending) => hasEnding(text, ending));
    // With the endings "txt" and "md", "report" becomes "report.txt", while "report.md" stays. The
    // ending "*" matches every name, so nothing is added for it. The second look is needed because
    // the longer name may exist where the shorter one did not.
    if (!hasOne) target = await look(`${text}.${endings[0]}`);
    const replaces = target.kind !== "nothing";
    const agreed =
      !replaces ||
      (await ask({
        title: say("Replace “{name}”?", { name: target.name }),
        body: say("A file of this name is already in {folder}. Its content will be lost.", {
          folder: target.folder,
        }),
        confirm: say("Replace"),
      })) !== null;
    if (agreed) answer([target.path]);
  }

  function answer(choice: readonly string[] | null): void {
    leave();
    // The id leads the shell to the caller that waits for this dialog; null tells it that the user
    // cancelled.
    port.call("chosen", { id: request.id, choice });
  }

  const onKey: KeyHandler = (event) => {
    // Seen from the document, the focus is on the host; only the shadow root knows the element
    // inside.
    const root = dialog.getRootNode() as ShadowRoot;
    const inList = root.activeElement === files.list;
    // The last place is the current folder, so its parent is the one before. At the top there is
    // none.
    const above = listing.trail.at(-2);
    const goesUp =
      (event.key === "Backspace" && inList) || (event.key === "ArrowUp" && event.altKey);
    // A path that is begun in the list goes on in its field.
    if (inList && (event.key === "/" || event.key === "~")) return name.focus();
    if (goesUp && above) go(above.path);
    else if (inList && files.key(event)) event.preventDefault();
    else if (event.key === "Enter" && (inList || root.activeElement === name)) accept();
    else return;
    // Reached only by keys that were acted on. The others returned before and keep their usual
    // effect, such as typing or Tab.
    event.preventDefault();
  };

  const leave = present(dialog, onKey, () => answer(null));
  cancel.addEventListener("click", () => answer(null));
  confirm.addEventListener("click", accept);
  name.addEventListener("input", () => {
    // The reverse of `onSelect`: typing a path drops the selection. When saving, the two can stand
    // together.
    if (kind !== "save") files.clearSelection();
    refresh();
  });
  // Filters the entries at hand again, without asking the shell.
  filter.addEventListener("change", () => show(listing));
  newFolder.addEventListener("click", async () => {
    const made = await ask({
      title: say("New folder"),
      confirm: say("Create"),
      field: say("New folder"),
    });
    if (made === null) return;
    load("makeFolder", { folder: listing.folder, name: made });
  });

  // Not awaited, so the dialog can be used while the folder loads. The requested folder may be
  // gone, hence the nearest one.
  load("listNearest", request.folder);
  if (kind === "save") {
    name.focus();
    // "report.txt" gets "report" selected, so typing keeps the ending. With no dot, or only one in
    // front as in ".env", the whole name is selected.
    const stem = name.value.lastIndexOf(".");
    name.setSelectionRange(0, stem > 0 ? stem : name.value.length);
  } else {
    files.list.focus();
  }
}

/**
 * "Photo.JPG" matches "jpg". Only the name is put in lower case, so an ending has to be given that
 * way.
 */
const hasEnding = (name: string, ending: string) =>
  ending === "*" || name.toLowerCase().endsWith(`.${ending}`);

/**
 * "Images" with "png" and "jpg" reads "Images (*.png, *.jpg)".
 */
function filterText(label: string, extensions: readonly string[]): string {
  if (extensions.includes("*")) return say(label);
  return `${say(label)} (${extensions.map((extension) => `*.${extension}`).join(", ")})`;
}
