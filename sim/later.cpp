// Stand-ins for what no subject answers yet. Whoever writes the real function removes it here; until
// then the linker prefers the real one.
#include "state.h"

#define LATER(name, code, parameters)                                     \
  __attribute__((weak)) int32_t KelvaneAPI##name parameters {             \
    return withUnitQuietly({handle, Call::name}, [](Unit&) { return code; }); \
  }

LATER(SetMarker, Failed, (uintptr_t handle, uint32_t))
LATER(DiskDumpSetConfigEx, Failed, (uintptr_t handle, KelvaneAPIDiskDumpConfigEx))
LATER(DiskDumpStart, Failed, (uintptr_t handle))
LATER(DiskDumpStop, Failed, (uintptr_t handle))
LATER(SetCaptureMetadata, Failed, (uintptr_t handle, const KelvaneApiCaptureMetadata*))
LATER(SetCaptureMetadataAuto, Failed, (uintptr_t handle, const KelvaneApiCaptureMetadata*))
LATER(SetCaptureStatsEnabled, Failed, (uintptr_t handle, int32_t))
LATER(SetCaptureStats, Failed, (uintptr_t handle, const KelvaneApiCaptureStats*))
LATER(SetCaptureMicroburstEnabled, Failed, (uintptr_t handle, int32_t))
LATER(GetCaptureMicroburstEnabled, Failed, (uintptr_t handle, KelvaneApiCaptureMicroburst*))
LATER(MemoryCaptureStart, Failed, (uintptr_t handle, KelvaneAPIMemoryCaptureConfig))
LATER(MemoryCaptureStop, Failed, (uintptr_t handle))
LATER(MemoryCaptureGet, Failed, (uintptr_t handle, uint8_t*, int32_t*))
LATER(MemoryCaptureGetHeader, Failed, (uintptr_t handle, uint8_t*, int32_t*))
LATER(MirrorStart, Failed, (uintptr_t handle))
LATER(MirrorStop, Failed, (uintptr_t handle))
LATER(MicroburstEnable, Unsupported, (uintptr_t handle, uint32_t, int32_t))
LATER(MicroburstSetRate, Unsupported, (uintptr_t handle, uint32_t, int32_t))
LATER(MicroburstGetRate, Unsupported, (uintptr_t handle, uint32_t, int32_t*, int32_t*))
LATER(MicroburstGetStatus, Unsupported,
      (uintptr_t handle, uint32_t, KelvaneApiMicroburstStatus*, int32_t))
LATER(MicroburstGetSummary, Unsupported, (uintptr_t handle, uint32_t, KelvaneApiMicroburstSummary*))
LATER(MicroburstGetRing, Unsupported, (uintptr_t handle, KelvaneApiMicroburstRing*))
LATER(MicroburstGetSourcesAt, Unsupported,
      (uintptr_t handle, uint32_t, uint32_t, KelvaneApiMicroburstSourceStat*, int32_t*, uint32_t*, uint32_t*))
LATER(MicroburstGetEvent, Unsupported,
      (uintptr_t handle, uint32_t, uint32_t, KelvaneApiMicroburstEvent*))

__attribute__((weak)) int32_t KelvaneAPIStreamBlocksGet(uintptr_t handle, uint8_t* buffer,
                                                        int32_t* length) {
  return withUnit({handle, Call::StreamBlocksGet}, [&](Unit&) -> int32_t {
    if (!buffer || !length) return Failed;
    *length = 0;
    return Success;
  });
}

__attribute__((weak)) int32_t KelvaneAPIGetCaptureState(uintptr_t handle,
                                                        KelvaneApiCaptureState* out) {
  return withUnit({handle, Call::GetCaptureState}, [&](Unit&) -> int32_t {
    if (!out) return Failed;
    *out = {};
    return Success;
  });
}

__attribute__((weak)) int32_t KelvaneAPIDiskDumpGetStatus(uintptr_t handle,
                                                          KelvaneAPIDiskDumpStatus* out) {
  return withUnit({handle, Call::DiskDumpGetStatus}, [&](Unit&) -> int32_t {
    if (!out) return Failed;
    *out = {};
    return Success;
  });
}

// What the subjects ask of each other.

__attribute__((weak)) void visitArrivals(Unit&, int, uint64_t, uint64_t,
                                         const std::function<void(const SentFrame&)>&) {}
__attribute__((weak)) void diskHalt(Unit&) {}
__attribute__((weak)) void diskStartFailed(Unit&, int32_t) {}

__attribute__((weak)) int32_t KelvaneSimPlay(const char*, uint32_t, const char*, double, int32_t) {
  return refuse("frames cannot be played yet");
}
__attribute__((weak)) int32_t KelvaneSimSent(const char*, uint32_t, const char*) {
  return refuse("sent frames cannot be written yet");
}
