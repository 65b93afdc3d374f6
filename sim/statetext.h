// The state of a unit as JSON text.
#pragma once

#include <cstdint>
#include <string>

std::string quoted(const char* text);
// Asks the library itself, so that it says what every program sees.
std::string describe(uintptr_t handle);
