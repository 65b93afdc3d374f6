// The form of the firmware images that the simulated units take.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "api.h"

struct Image {
  std::vector<uint8_t> bytes;  // as it is flashed; empty: no such part
  uint8_t softwareVersion[4] = {};
  uint32_t fpgaVersion = 0;
  bool generatorRole = false;
  std::vector<uint8_t> types;  // the device types that a bitstream is for
};

struct ImageFile {
  int32_t code = Success;  // CannotOpenFile, InvalidFirmware
  Image software, bitstream;
};

// `kind`: 0 a container, 1 a software image, 2 a bitstream.
ImageFile readImageFile(const std::string& path, int32_t kind);
