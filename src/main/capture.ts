/** Every operation of the device library as a plain call with a plain answer. */

export * from "./capture/cable.ts";
export { unlogged } from "./capture/calllog.ts";
export * from "./capture/disk.ts";
export * from "./capture/eyescan.ts";
export * from "./capture/features.ts";
export * from "./capture/filters.ts";
export * from "./capture/firmware.ts";
export {
  canBeMet,
  claimFlash,
  flashWriter,
  forgetUnit,
  isFlashLocked,
  releaseFlash,
} from "./capture/flashguard.ts";
export { lookAtCalls } from "./capture/functions.ts";
export * from "./capture/identity.ts";
export {
  available,
  checkingEachCall,
  isSimulated,
  lastCode,
  loadFailure,
} from "./capture/library.ts";
export * from "./capture/memory.ts";
export * from "./capture/metadata.ts";
export * from "./capture/microburst.ts";
export * from "./capture/phygen.ts";
export * from "./capture/pktgen.ts";
export * from "./capture/ports.ts";
export * from "./capture/power.ts";
export * from "./capture/registers.ts";
export * from "./capture/sfp.ts";
export * from "./capture/statistics.ts";
export * from "./capture/timing.ts";
export * from "./capture/tunnel.ts";
