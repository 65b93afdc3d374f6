export { be16, internetChecksum, l4Checksum, type SegmentSum } from "./frameedit/checksum.ts";
