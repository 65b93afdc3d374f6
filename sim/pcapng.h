// Writes pcapng blocks, little-endian.
#pragma once

#include <cstdint>
#include <cstring>
#include <string_view>
#include <vector>

enum BlockType : uint32_t {
  SectionHeader = 0x0A0D0D0A,
  InterfaceDescription = 1,
  InterfaceStatistics = 5,
  EnhancedPacket = 6,
  SectionRecord = 0x804B5601,  // the driver's own, around a piece of another stream
};

// Appends one block to `out`; it is whole when the writer ends.
class BlockWriter {
 public:
  BlockWriter(std::vector<uint8_t>& out, uint32_t type) : out_(out), begin_(out.size()) {
    u32(type);
    u32(0);
  }
  ~BlockWriter() {
    const uint32_t length = uint32_t(out_.size() - begin_ + 4);
    u32(length);
    std::memcpy(&out_[begin_ + 4], &length, 4);
  }
  BlockWriter(const BlockWriter&) = delete;
  BlockWriter& operator=(const BlockWriter&) = delete;

  void bytes(const void* from, size_t size) {
    const auto* first = static_cast<const uint8_t*>(from);
    out_.insert(out_.end(), first, first + size);
  }
  void u8(uint32_t value) { out_.push_back(uint8_t(value)); }
  void u16(uint32_t value) { number(uint16_t(value)); }
  void u32(uint32_t value) { number(value); }
  void u64(uint64_t value) { number(value); }
  void zeros(size_t size) { out_.resize(out_.size() + size); }
  void stamp(uint64_t time) {
    u32(uint32_t(time >> 32));
    u32(uint32_t(time));
  }
  void pad() { zeros((begin_ - out_.size()) & 3); }

  void option(uint16_t code, const void* value, size_t size) {
    u16(code);
    u16(uint32_t(size));
    bytes(value, size);
    pad();
  }
  // Left out when it is empty.
  void option(uint16_t code, std::string_view text) {
    if (!text.empty()) option(code, text.data(), text.size());
  }
  template <class Number> void numberOption(uint16_t code, Number value) {
    option(code, &value, sizeof value);
  }
  void endOptions() { u32(0); }

 private:
  template <class Number> void number(Number value) { bytes(&value, sizeof value); }

  std::vector<uint8_t>& out_;
  size_t begin_;
};
