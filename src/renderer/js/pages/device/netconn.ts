/** The name of the unit's network connection, which Wireshark lists the unit under. */

import { messageOf } from "../../../../core/shared/failure.ts";
import type { NetConnection } from "../../../../core/shared/unitrecords.ts";
import { t } from "../../i18n.ts";
import type { PageContext } from "../../types.ts";
import { type ChipKind, el, help, setText, setTip } from "../../ui.ts";

const NET_SAID: ReadonlyMap<string, string> = new Map([
  ["empty", "A connection name cannot be empty."],
  ["badchars", 'A connection name cannot hold any of \\ / : * ? " < > |.'],
  ["collision", "Another connection on this machine is already called that."],
  ["cancelled", "Renaming needs administrator rights, and the Windows prompt was refused."],
  ["notfound", "This unit has no network connection on this machine."],
  ["unsupported", "Renaming a connection is a Windows thing."],
]);

const LONGEST_NAME = 255;
const SAID_MS = 4000;

interface Said {
  readonly text: string;
  readonly look: ChipKind;
  readonly tip?: string;
}

function refusalText({ code, error }: { code: string; error: string }): string {
  const known = NET_SAID.get(code);
  if (known) return t(known);
  return error ? t("Windows refused it: {why}", { why: error }) : t("Windows refused it.");
}

function stateOf({ status, media }: NetConnection): Said {
  if (status === "Disabled") return { text: t("disabled"), look: "bad" };
  if (media === "Disconnected") return { text: t("disconnected"), look: "bad" };
  return { text: "✓", look: "ok", tip: "The connection carries this name now" };
}

/** The unit's model and address; the system takes no colon. */
function defaultName(
  model: string | undefined,
  { description, mac }: Pick<NetConnection, "description" | "mac">,
): string {
  const called = model || description.replace(/\s*#\d+\s*$/, "");
  return `${called} ${mac.toLowerCase().replaceAll(":", "-")}`.trim();
}

export function createNetworkConnection(context: PageContext) {
  const id = context.deviceId();
  let connection: NetConnection | null = null;
  let editing = false;
  let renaming = false;
  let said: Said | null = null;
  let timer = 0;

  const name = el("span");
  const field = el("input", { type: "text", maxlength: LONGEST_NAME, onkeydown: keyed });
  field.ariaLabel = t("Network interface");
  const words = el("span", { role: "status" });
  const button = (text: string, onclick: () => void, more = {}) =>
    el("button", { type: "button", text, onclick, ...more });
  const rename = button("Rename", edit);
  const apply = button("Apply", () => void submit(), { class: "primary" });
  const editors = [
    button("Default name", fillDefault, {
      title: "Fill in the name the driver gives it at first plug",
    }),
    button("Cancel", cancel),
    apply,
  ];
  const tr = el(
    "tr",
    { class: "connection", hidden: true },
    el(
      "th",
      { scope: "row" },
      el("span", { text: "Network interface" }),
      help(
        "The name Windows gives this unit’s network connection - what Wireshark shows in its interface list. Renaming it asks for administrator rights and takes effect at once: the unit is not replugged, and what is capturing from it carries on.",
      ),
    ),
    el("td", { class: "selectable" }, name, field),
    el("td", { colspan: 2 }, el("div", { class: "expected" }, words, rename, ...editors)),
  );

  function draw(): void {
    tr.hidden = !connection;
    if (!connection) return;
    setText(name, connection.name || "—");
    name.hidden = editing;
    field.hidden = !editing;
    field.readOnly = renaming; // disabled, it would lose the focus
    rename.hidden = editing;
    for (const each of editors) {
      each.hidden = !editing;
      each.disabled = renaming;
    }
    setText(apply, t(renaming ? "Renaming…" : "Apply"));
    const { text, look, tip = "" } = said ?? (editing ? NOTHING : stateOf(connection));
    setText(words, text);
    words.className = look;
    setTip(words, t(tip));
  }

  function say(message: Said | null): void {
    clearTimeout(timer);
    said = message;
  }

  async function read(): Promise<void> {
    connection = await kelvane.netAdapter(id).catch(() => null);
    if (!connection) editing = false;
    draw();
  }

  function edit(): void {
    say(null);
    editing = true;
    field.value = connection?.name ?? "";
    draw();
    field.select();
  }

  function cancel(): void {
    if (renaming) return;
    say(null);
    editing = false;
    draw();
    rename.focus();
  }

  function fillDefault(): void {
    if (connection) field.value = defaultName(context.device()?.model, connection);
    field.focus();
  }

  function keyed({ key }: KeyboardEvent): void {
    if (key === "Enter") void submit();
    else if (key === "Escape") cancel();
  }

  async function submit(): Promise<void> {
    if (renaming || !connection) return;
    renaming = true;
    say(null);
    draw();
    const answer = await kelvane
      .netAdapterRename(id, field.value.trim())
      .catch((failure) => ({ ok: false, code: "failed", error: messageOf(failure) }));
    renaming = false;
    if (answer?.ok) {
      editing = false;
      say({ text: t("Renamed."), look: "ok" });
      timer = window.setTimeout(() => {
        say(null);
        draw();
      }, SAID_MS);
    } else {
      say({ text: refusalText(answer ?? { code: "failed", error: "" }), look: "bad" });
    }
    await read();
  }

  return {
    tr,
    name: () => connection?.name ?? null,
    /** Each time the page is shown, but never with a reading: the system may take seconds. */
    refresh(): Promise<void> {
      if (!renaming) {
        say(null);
        editing = false;
      }
      return read();
    },
  };
}

const NOTHING: Said = { text: "", look: "muted" };
