/*
 * Checks where a chain of EtherCAT datagrams ends and which commands and offsets hand their data
 * to the mailbox dissector. The mailbox cases swap an entry of the shared `sets`, so it is put
 * back after each test.
 */
import { afterEach, describe, expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { field } from "../nodes.ts";
import { sets } from "../sets.ts";
import { ether, fromHex } from "../testing/frames.ts";
import { keysOf } from "../testing/look.ts";

const { protocols } = sets;
afterEach(() => {
  sets.protocols = protocols;
});

describe("EtherCAT", () => {
  it("ends with the datagram that says that none follows", () => {
    // The header 0x101c gives type 1 and length 28, room for two datagrams of 10 + 2 + 2 bytes.
    // The first has its top length bit clear, so the second counts as padding.
    const frame = ether(
      0x88a4,
      fromHex(`1c 10
        07 01 0000 3001 0200 0000 0000 0000
        07 02 0000 3001 0200 0000 0000 0000`),
    );
    const layers = dissect(frame);
    expect(keysOf(layers)).toBe("eth ecat ecat_dg data");
    expect(layers.at(-1)).toMatchObject({ name: "Padding", len: 14 });
  });

  // Offsets are little-endian: 0010 is 0x1000, the first that opens a mailbox, and ff0f is 0x0fff,
  // just below it.
  it.each([
    ["04", "0010", true],
    ["05", "0010", true],
    ["02", "0010", false],
    ["05", "ff0f", false],
  ])("command %s to %s opens a mailbox: %s", (command, offset, opened) => {
    sets.protocols = {
      ...protocols,
      ecatMailbox: (_f, parent, from, to) => {
        parent.children.push(field("mailbox", "Mailbox", "", from, to - from));
      },
    };
    const frame = ether(0x88a4, fromHex(`0e 10 ${command} 00 0100 ${offset} 0200 0000 aabb 0100`));
    const last = dissect(frame).at(-1)?.children.at(-1);
    // The data starts at 14 + 2 + 10 = 26; without a mailbox, the working counter stays last.
    expect(last).toMatchObject(opened ? { key: "mailbox", start: 26, len: 2 } : { key: "wkc" });
  });
});
