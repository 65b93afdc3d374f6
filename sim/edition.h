#pragma once

#include "api.h"

// The version that this build of the library states.
extern const KelvaneApiSWVersion libraryVersion;
