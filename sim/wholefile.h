// Files that are read and written as a whole.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

// Reads at most `most` bytes.
bool readFile(const std::string& path, std::vector<uint8_t>& out, size_t most = SIZE_MAX);
bool writeFile(const std::string& path, const std::vector<uint8_t>& bytes);
