/** The generator's file formats: captures read into frames, lists kept as text, frames for Wireshark. */

export { type CaptureReadResult, readCapture } from "./pktgen/capture.ts";
export {
  configRead,
  configWrite,
  FORMAT,
  type GeneratorConfig,
  type ListedFrame,
  MODE_NAMES,
  readFrame,
} from "./pktgen/config.ts";
export { crc32, hasTrailingFcs, preambleBytes } from "./pktgen/frame.ts";
export { pcapngWrite } from "./pktgen/pcapng.ts";
