/** The selected rows in PACKET VIEW, and its edits in the list. */

import { b64, unb64 } from "../../base64.ts";
import { formOf, withTrailers } from "../../dissect.ts";
import { fieldColumn, placeColumn } from "../../fieldcols.ts";
import {
  createPacketView,
  type EditedFrame,
  type EditKind,
  type FrameTemplate,
  type ViewedFrame,
} from "../../packetview.ts";
import { cardTitle, foldableCard, help } from "../../ui.ts";
import type { PacketGen, ViewCard } from "./parts.ts";
import type { GeneratorRow, PacketGenState } from "./records.ts";
import { selectedPlaces } from "./rows.ts";

const HELP =
  'The frames selected in the table, taken apart: the protocols and their fields on the left, the bytes on the right - hover a field to light its bytes, or a byte to find its field, click to keep it lit. With several frames selected, what they share is shown once; a field that is not the same in all of them reads "≠ varies" with its values under the pointer, a byte that differs reads "··", and a layer only some of them carry says in how many. Double-click a field to edit it, or click a byte and type hex digits (Insert adds a byte, Delete removes; the right-click menu has both); with several frames selected the edit goes to all of them. Right-click a layer to insert or remove a header, encapsulate the frame or add an application layer. Drag a field onto the GENERATOR LIST header to make it a column.';

const isSame = (some: ViewedFrame, other: ViewedFrame | undefined) =>
  some.bytes === other?.bytes &&
  some.raw === other.raw &&
  some.final === other.final &&
  !some.prior &&
  !other.prior;

export function createViewCard({ context, state }: PacketGen): ViewCard {
  /** The rows that are shown, as they are now. */
  let picked: readonly GeneratorRow[] = [];
  let shown: readonly ViewedFrame[] = [];
  /** Nothing is selected: no user has folded the card. */
  let foldedByUs = false;

  function onEdit(edited: readonly EditedFrame[], kind: EditKind): void {
    const changed = new Map<GeneratorRow | undefined, GeneratorRow>();
    for (const { i, bytes, raw } of edited) {
      const row = picked[i];
      if (row) changed.set(row, { ...row, data: bytes, preamble: raw });
    }
    const latest = (row: GeneratorRow) => changed.get(row) ?? row;
    picked = picked.map(latest);
    shown = []; // the view has others now, also when the edit is taken back before it is drawn
    // digits typed one after the other into the same rows are undone together
    const tag = kind === "hex" ? `pv-hex ${selectedPlaces(state.now)}` : undefined;
    const before = state.now.frames;
    const typed = before.map(latest);
    const follows = kind === "fix" || view.keepChecksums();
    const frames = follows ? withTrailers(before, typed) : typed;
    state.change({ frames }, tag);
    // the view goes on from its own frames, whose later fragments have other trailers by now
    if (frames.some((row, place) => row !== typed[place])) handOver(state.now);
  }

  async function payloads(): Promise<readonly FrameTemplate[] | null> {
    const templates = await kelvane.pktgenTemplatesAll(context.deviceId());
    if (!templates) return null;
    return templates.map(({ rows, ...named }) => ({
      ...named,
      rows: rows.map(({ data, preamble }) => ({ data: unb64(data) ?? new Uint8Array(), preamble })),
    }));
  }

  const view = createPacketView({
    onEdit,
    payloads,
    async wrap(kind, bytes) {
      const carried = await kelvane.pktgenWrap(context.deviceId(), kind, b64(bytes));
      return carried === null ? null : unb64(carried);
    },
    addColumn(path) {
      const { columns } = state.now;
      state.change({ columns: placeColumn(columns, fieldColumn(path), columns.length) });
    },
  });
  const root = foldableCard([cardTitle("PACKET VIEW"), help(HELP), view.controls], view.root);
  root.setGrow(true);

  function handOver(now: PacketGenState): void {
    const { frames } = now;
    const places = selectedPlaces(now).filter((place) => place in frames);
    picked = places.map((place) => frames[place] as GeneratorRow);
    const given = places.map((place, at) => ({
      bytes: (picked[at] as GeneratorRow).data,
      ...formOf(frames, place),
    }));
    // another gap or port of a row is nothing that the view shows
    if (
      given.length === 0 ||
      given.length !== shown.length ||
      !given.every((frame, at) => isSame(frame, shown[at]))
    )
      view.show(given);
    shown = given;
    if (picked.length === 0 ? !root.isFolded() : foldedByUs) {
      foldedByUs = picked.length === 0;
      root.setFolded(foldedByUs);
    }
  }
  state.onChange((now, drawn) => {
    if (now.frames !== drawn?.frames || now.sel !== drawn.sel) handOver(now);
  });

  return { root, keepChecksums: view.keepChecksums };
}
