#include "wholefile.h"

#include <algorithm>
#include <cstdio>

bool readFile(const std::string& path, std::vector<uint8_t>& out, size_t most) {
  FILE* file = std::fopen(path.c_str(), "rbe");
  if (!file) return false;
  uint8_t part[16384];
  const auto next = [&] { return std::fread(part, 1, std::min(sizeof part, most - out.size()), file); };
  out.clear();
  while (const size_t count = next()) out.insert(out.end(), part, part + count);
  const bool whole = !std::ferror(file);
  std::fclose(file);
  return whole;
}

bool writeFile(const std::string& path, const std::vector<uint8_t>& bytes) {
  FILE* file = std::fopen(path.c_str(), "wbe");
  if (!file) return false;
  const bool whole =
      bytes.empty() || std::fwrite(bytes.data(), 1, bytes.size(), file) == bytes.size();
  return std::fclose(file) == 0 && whole;
}
