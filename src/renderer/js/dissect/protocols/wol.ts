/*
 * Reads a wake-up packet by checking its sync bytes and then comparing sixteen copies of one MAC
 * address, so that one field gives the verdict with the copies beneath it.
 */
import { hexOf, mac } from "../bytes.ts";
import { type Dissector, data, field, layer, push } from "../nodes.ts";
import type { Family } from "../sets.ts";

// The magic packet that wakes a computer, by the white paper of its inventor AMD.
//
//  ff:ff:ff:ff:ff:ff | MAC address, sixteen times 96 | password …

const SYNC = "ff:ff:ff:ff:ff:ff";
const COPIES = 16;
/**
 * Six sync bytes and 16 * 6 bytes of addresses make 102; what follows is kept apart as password or
 * padding.
 */
const PACKET_LEN = 102;

const wol: Dissector = (ctx, at, end) => {
  const { f } = ctx;
  const size = Math.min(end - at, PACKET_LEN);
  const { children } = push(ctx, layer("wol", "Wake On LAN", at, size));
  const sync = hexOf(f, at, at + Math.min(size, 6), ":");
  const text = sync === SYNC ? sync : `${sync} [not the sync stream]`;
  children.push(field("sync", "Sync stream", text, at, Math.min(size, 6)));
  // The copies are read only when all of them are present; a shorter packet shows just its sync
  // field.
  if (size < PACKET_LEN) {
    return;
  }
  const copies = Array.from({ length: COPIES }, (_, i) => {
    const o = at + 6 + 6 * i;
    return field(`m${i}`, `MAC copy ${i + 1}`, mac(f, o), o, 6);
  });
  const target = copies[0]?.value;
  const same = copies.every(({ value }) => value === target);
  const verdict = same ? `, ${COPIES} times` : ` [the ${COPIES} copies differ]`;
  const made = field("mac", "MAC", `${target}${verdict}`, at + 6, 6 * COPIES);
  made.children.push(...copies);
  children.push(made);
  if (at + size < end) {
    children.push(data(f, at + size, end, "Password or padding"));
  }
};

const ETYPE = 0x0842;

export const wolFamily: Family = {
  etype: { [ETYPE]: wol },
  short: { wol: "WoL" },
};
