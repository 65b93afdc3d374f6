// The thread that takes a unit's stream to disk.
#pragma once

#include <memory>
#include <string>

#include "capturefiles.h"

// The first file is open, the unit's disk state says that the capture runs. Needs the lock.
void startDiskWriter(const Unit& unit, const CaptureCursor& cursor,
                     std::unique_ptr<CaptureFiles> files);
