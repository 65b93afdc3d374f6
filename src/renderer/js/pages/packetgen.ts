/**
 * The Packet Generator page of the SFP units: a list of frames, and how the unit sends it.
 *
 * Its state is one record. Every card draws from it and changes it in one way, so a card knows nothing
 * of the others; what they ask of each other is in `parts.ts`. In `packetgen/` are
 *
 *   records, saved: the rows and settings; the same as text, for storage, clipboard and files
 *   state: how they change, are kept for the next start, undone and redone
 *   timing, gaps: what frames and gaps cost the engine; the gaps of a capture
 *   run, report: the unit is loaded, started and watched; the page in a report
 *   listcard (`createListCard(page, loaders)`): the GENERATOR LIST card
 *     table, cellmenu: the rows on the screen, and the menus on them
 *     rows, clipboard: what is done to rows; rows as the clipboard has them
 *   viewlink (`createViewCard(page)`): the selected rows in PACKET VIEW, its edits in the list
 *   keys (`createPageKeys(page, list, view)`): undo, copy and paste from anywhere
 *   shaping, profile (`createShapingCard(page)`): the load's shape, and as the unit takes it
 *   summary (`createSummary(page)`): what will be on the wire
 *   loaders (`createLoaders(page)`), framepicker, setpicker: lists from files, Wireshark and sets
 *
 * Beside the page, and without a word of it: `frameedit`, `fieldcols`, `headers` and `payloadlayers`
 * change frames, `packetview` shows them, `genplan` draws what a load looks like over time.
 */

import type { Page } from "../types.ts";
import { unbuilt } from "./unbuilt.ts";

export const createPacketGen = (): Page => unbuilt("Packet Generator");
