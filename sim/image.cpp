#include "image.h"

#include <cstring>

#include "crc32.h"
#include "state.h"
#include "wholefile.h"

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t softwareBase = 0x40003000;
constexpr size_t longest = 16 << 20;

bool hasGoodSum(const Bytes& image) {
  return image.size() > 4 &&
         crc32(image.data(), image.size() - 4) == loadAs<uint32_t>(&image[image.size() - 4]);
}

// "CY", a section with the code, the entry point, the checksum.
bool readSoftware(const Bytes& bytes, Image& out) {
  if (bytes.size() < 28 || std::memcmp(bytes.data(), "CY", 2) != 0 || !hasGoodSum(bytes)) {
    return false;
  }
  const uint64_t length = uint64_t(loadAs<uint32_t>(&bytes[4])) * 4;
  if (length < 8 || length > bytes.size() - 24) return false;
  if (loadAs<uint32_t>(&bytes[8]) != softwareBase || std::memcmp(&bytes[12], "KVSF", 4) != 0) {
    return false;
  }
  std::memcpy(out.softwareVersion, &bytes[16], 4);
  out.bytes = bytes;
  return true;
}

bool readBitstream(const Bytes& bytes, Image& out) {
  if (bytes.size() < 12 || std::memcmp(bytes.data(), "KVSB", 4) != 0 || !hasGoodSum(bytes)) {
    return false;
  }
  const size_t types = bytes[7];
  if (8 + types + 4 > bytes.size()) return false;
  out.fpgaVersion = loadAs<uint16_t>(&bytes[4]);
  out.generatorRole = bytes[6] != 0;
  out.types.assign(&bytes[8], &bytes[8] + types);
  out.bytes = bytes;
  return true;
}

// "KVSC", then the software image and the bitstream, each behind its length.
bool readContainer(const Bytes& bytes, ImageFile& out) {
  if (bytes.size() < 8 || std::memcmp(bytes.data(), "KVSC", 4) != 0) return false;
  Bytes parts[2];
  size_t at = 4;
  for (Bytes& part : parts) {
    if (bytes.size() - at < 4) return false;
    const size_t length = loadAs<uint32_t>(&bytes[at]);
    at += 4;
    if (bytes.size() - at < length) return false;
    part.assign(bytes.begin() + long(at), bytes.begin() + long(at + length));
    at += length;
  }
  return readSoftware(parts[0], out.software) && readBitstream(parts[1], out.bitstream);
}

}  // namespace

ImageFile readImageFile(const std::string& path, int32_t kind) {
  ImageFile file;
  Bytes bytes;
  if (!readFile(path, bytes, longest)) {
    file.code = CannotOpenFile;
    return file;
  }
  const bool valid = kind == 0   ? readContainer(bytes, file)
                     : kind == 1 ? readSoftware(bytes, file.software)
                                 : readBitstream(bytes, file.bitstream);
  if (!valid) file.code = InvalidFirmware;
  return file;
}
