export { crc32 } from "../../core/shared/frame/crc32.ts";
export { annotate } from "./dissect/annotate.ts";
export { chainText } from "./dissect/chain.ts";
export { fixChecksums } from "./dissect/fix.ts";
export {
  type FrameRow,
  formOf,
  priorFor,
  type RowForm,
  withTrailers,
} from "./dissect/fragments.ts";
export { type DissectOptions, dissect } from "./dissect/frame.ts";
export { growLengths } from "./dissect/lengths.ts";
export { abbrOf, headingOf, PRESETS } from "./dissect/names.ts";
export type {
  ChecksumSite,
  EditDescriptor,
  EditResult,
  FrameNode,
  LengthSite,
  Refusal,
} from "./dissect/nodes.ts";
export {
  mpacketOf,
  preLen,
  type Raw,
  trailerFinal,
} from "./dissect/raw.ts";
export {
  fillFrame,
  MAX_FRAME,
  MIN_FRAME,
  resizeFrame,
  sizeRefusal,
  withFcs,
} from "./dissect/resize.ts";
