import { fieldText } from "../../frameedit.ts";
import type { FrameNode } from "../nodes.ts";

const NUMBER = /^\d{1,4}(\.\d+)?$/;
const BYTES = /^([0-9a-f]{2} ?)+$/;

/**
 * What a user may type into a field in place of what it shows: another value of the same size and,
 * where the field takes it, a longer, a shorter and an empty one.
 */
export function otherTexts(frame: Uint8Array, { ed, start, len }: FrameNode): readonly string[] {
  const shown = fieldText(frame, ed, start, len);
  switch (ed?.t) {
    case undefined:
      return [];
    case "num": {
      const scale = BigInt(ed.scale ?? 1);
      return [String(((BigInt(shown) / scale) ^ 1n) * scale)];
    }
    case "ip4":
      return [shown.replace(/\d+$/, (last) => String(Number(last) ^ 1))];
    case "mac":
    case "ip6":
    case "bytes":
      return [shown.replace(/.$/, (last) => (Number.parseInt(last, 16) ^ 1).toString(16))];
    case "dnsname":
      return [`x${shown}`, shown.slice(1)];
    case "resize-bytes":
      return [`${shown} 01`, shown.slice(0, -3), ""];
    case "text":
      return ed.fixed
        ? [shown.replace(/^./, (first) => (first === "q" ? "r" : "q"))]
        : [`${shown}x1`, shown.slice(0, -1), ""];
    case "custom":
      if (NUMBER.test(shown)) {
        return [String(Number(shown) + 1)];
      }
      return BYTES.test(shown)
        ? [`${shown} 01`, shown.slice(0, -2), ""]
        : [`${shown}x1`, shown.slice(0, -1), ""];
  }
}
