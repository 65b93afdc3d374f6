export { be16 } from "../../core/shared/frame/bytes.ts";
export { internetChecksum, l4Checksum, type SegmentSum } from "../../core/shared/frame/checksum.ts";
