// The files of a capture: their names, and when the next one begins.
#pragma once

#include <deque>
#include <string>
#include <vector>

#include "capture.h"
#include "disk.h"

enum class Writing : uint8_t { GoesOn, Finished, Failed };

class CaptureFiles {
 public:
  explicit CaptureFiles(const DiskSettings& settings) : settings_(settings) {}
  ~CaptureFiles() { close(); }
  CaptureFiles(const CaptureFiles&) = delete;
  CaptureFiles& operator=(const CaptureFiles&) = delete;

  // Begins the next file with its header. Nothing is ever overwritten.
  Writing open(const std::vector<uint8_t>& header, uint64_t moment);
  // Appends whole blocks; a file that begins on the way gets the header.
  Writing add(const std::vector<uint8_t>& bytes, const std::vector<BlockEnd>& blocks,
              const std::vector<uint8_t>& header, uint64_t moment);
  void close();

  uint64_t written() const { return written_; }
  uint64_t closed() const { return closed_; }

 private:
  bool write(const uint8_t* bytes, size_t length);
  Writing next(const std::vector<uint8_t>& header, uint64_t moment);
  bool isDue(uint64_t moment) const { return endsAt_ && moment >= endsAt_; }

  const DiskSettings settings_;
  int file_ = -1;
  uint64_t size_ = 0;
  bool hasBlocks_ = false;
  uint64_t endsAt_ = 0;
  uint32_t number_ = 0;
  uint64_t written_ = 0, closed_ = 0;
  std::deque<std::string> ring_;
};

// Whether a pattern makes a file name.
bool isFilePattern(const std::string& pattern);
