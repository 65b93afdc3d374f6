import { ascii, type Bytes, cat, u8, u16 } from "./bytes.ts";
import { eth, pad60 } from "./layers.ts";
import { MAC } from "./plan.ts";

export const tlv = (type: number, value: Bytes): Buffer =>
  cat(u16((type << 9) | value.length), value);

const BY_MAC = u8(4);
const BY_NAME = u8(5);

/** The client announces itself, with more of its description if given. */
export const lldpFrame = (...more: readonly Buffer[]): Buffer =>
  pad60(
    cat(
      eth(MAC.lldp, MAC.client, 0x88cc),
      tlv(1, cat(BY_MAC, MAC.client)),
      tlv(2, cat(BY_NAME, ascii("Port A"))),
      tlv(3, u16(120)),
      tlv(5, ascii("kelvane-generator")),
      ...more,
      tlv(0, []),
    ),
  );
