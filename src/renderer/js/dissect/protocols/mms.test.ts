import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, tcp } from "../testing/frames.ts";

const layersOf = (hex: string) =>
  dissect(tcp(20001, fromHex(hex)))
    .slice(3)
    .map(({ name, start, len }) => `${name} [${start - 54}, +${len}]`);

it("searches for the PDU behind a session that is not taken apart", () => {
  expect(layersOf("03000014 02f080 0d02 0102 3104 0102 a8 03 800101")).toEqual([
    "TPKT, Version: 3 [0, +4]",
    "ISO 8073/X.224 COTP, DT Data [4, +3]",
    "ISO 8327-1 OSI Session Protocol, CONNECT (CN) SPDU [7, +4]",
    "ISO 8823 OSI Presentation and ACSE [11, +4]",
    "MMS, initiate-RequestPDU [15, +5]",
  ]);
});

it("has no session in a transport connection's request", () => {
  expect(layersOf("03000016 11e00000000100 c0010a c1020001 c2020001")).toEqual([
    "TPKT, Version: 3 [0, +4]",
    "ISO 8073/X.224 COTP, CR Connect Request [4, +18]",
  ]);
});
