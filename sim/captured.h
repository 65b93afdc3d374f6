// What came on both ports of a unit, what of it is captured, and how that looks in the stream.
#pragma once

#include "frames.h"
#include "state.h"

struct ArrivedFrame {
  uint64_t at;
  size_t copy;
  const uint8_t* bytes;
  uint32_t length;
  uint8_t port;
  bool badFcs, ready;
  bool ownFrame;  // the unit's own: neither filtered nor sliced
};

// The frame that a marker puts into the stream.
Bytes markerFrame(const Unit& unit, uint32_t number);

class Capturing {
 public:
  explicit Capturing(const Unit& unit);

  bool openFor(int port) const;
  // Every good frame passes.
  bool passesAll() const { return open_; }
  bool keepsBad() const { return features_.TransmitCrcErrors == Enabled; }

  bool takes(const ArrivedFrame& frame) const;
  // Whether a frame of a port passes the unit's filters.
  template <class Frame> bool passes(int port, const Frame& frame) const {
    if (!openFor(port)) return false;
    return open_ ? !frame.badFcs || keepsBad()
                 : passesFilters(unit_, frame.bytes, frame.length, !frame.badFcs);
  }

  uint32_t blockLength(const ArrivedFrame& frame) const;
  void write(const ArrivedFrame& frame, uint64_t stamp, bool spoilFcs, uint8_t* out) const;

 private:
  uint32_t fullLength(const ArrivedFrame& frame) const;
  uint32_t keptLength(const ArrivedFrame& frame) const;
  bool raw() const { return unit_.features.rawFrame; }

  const Unit& unit_;
  const CapturePath& path_;
  const KelvaneAPIDeviceFeatures& features_;
  bool open_, keepsFcs_, blocked_;
  uint32_t slice_;
};

// The frames of a time in their order.
class Gathering {
 public:
  std::vector<ArrivedFrame> frames;

  // At least those that can pass.
  void fill(Unit& unit, const Capturing& capturing, uint64_t from, uint64_t to);
  // Only what the unit itself puts among them.
  void fillWithOwn(Unit& unit, uint64_t from, uint64_t to);

 private:
  void finish(Unit& unit, uint64_t from, uint64_t to);
  void add(ArrivedFrame frame);
  void order(size_t middle);

  std::vector<uint8_t> copies_;
};
