import { expect, it } from "vitest";
import { dissect } from "../../dissect.ts";
import { fromHex, udp } from "../testing/frames.ts";
import { nodeAt, valueAt } from "../testing/look.ts";

const ACTIVITY = "11223344556677888899aabbccddeeff";

it.each([
  ["10", "0100a0de976cd111827100a02442df7d", "0500", "0400"],
  ["00", "dea000016c9711d1827100a02442df7d", "0005", "0004"],
])("reads DCE/RPC in the byte order %s of its sender", (order, face, operation, length) => {
  const layers = dissect(
    udp(
      34964,
      fromHex(`04 00 00 00 ${order}0000 00 ${face} ${face} ${ACTIVITY} ${"00".repeat(12)}
               ${operation} 0000 0000 ${length} 0000 00 00 01020304`),
    ),
  );
  expect(layers[3]?.name).toBe("DCE/RPC, Request, PNIO (Device interface)");
  expect(valueAt(layers, "/dcerpc/iface")).toBe(
    "dea00001-6c97-11d1-8271-00a02442df7d (PNIO Device)",
  );
  expect(valueAt(layers, "/dcerpc/opnum")).toBe("5");
  expect(nodeAt(layers, "/dcerpc/fraglen")).toMatchObject({
    value: "4",
    lenOf: { enc: order === "10" ? "le16" : "be16", from: 122, to: 126 },
  });
  expect(layers[4]).toMatchObject({ name: "PNIO / NDR data", len: 4 });
});
