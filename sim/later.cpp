// Stand-ins for what no subject answers yet. Whoever writes the real function removes it here; until
// then the linker prefers the real one.
#include "state.h"

__attribute__((weak)) int32_t KelvaneSimPlay(const char*, uint32_t, const char*, double, int32_t) {
  return refuse("frames cannot be played yet");
}
__attribute__((weak)) int32_t KelvaneSimSent(const char*, uint32_t, const char*) {
  return refuse("sent frames cannot be written yet");
}
