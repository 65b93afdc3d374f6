#include "diskwriter.h"

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <thread>

#include "pcapng.h"
#include "state.h"

namespace {

constexpr size_t atOnce = 1 << 20;  // bytes that are gathered under one hold of the lock
constexpr uint64_t wakesEvery = 50 * millisecond;
constexpr uint64_t breath = 20'000;  // between two holds

std::atomic<int> writers{0};
std::atomic<bool> processEnds{false};

class DiskWriter {
 public:
  DiskWriter(const Unit& unit, const CaptureCursor& cursor, std::unique_ptr<CaptureFiles> files)
      : name_(unit.name), startedAt_(unit.disk.counts.startedAt), bootedAt_(unit.bootedAt),
        files_(std::move(files)), cursor_(cursor) {}

  void run() {
    Writing writing = Writing::GoesOn;
    while (writing == Writing::GoesOn && gather()) {
      writing = files_->add(bytes_, blocks_, header_, cursor_.at);
      if (writing == Writing::GoesOn) pause(caughtUp_ ? wakesEvery : breath);
    }
    if (writing == Writing::Failed) error_ = CannotCreateFile;
    files_->close();
    finish();
  }

 private:
  // The unit was neither reset nor given another capture.
  bool isMine(const Unit& unit) const {
    return unit.disk.running && unit.disk.counts.startedAt == startedAt_;
  }

  // Takes what came since into memory; false when the capture is over.
  bool gather() {
    bytes_.clear();
    blocks_.clear();
    Hold hold(Mark::Quiet);
    Unit* unit = unitNamed(name_);
    if (over_ || !unit || !isMine(*unit)) return false;
    DiskState& disk = unit->disk;
    if (!isRunning(*unit) || unit->bootedAt != bootedAt_) {
      error_ = NoDev;
      return false;
    }
    const uint64_t to = disk.stopAt ? disk.stopAt : now();
    const uint64_t end = std::min(to, disk.counts.next.at);
    // What came while this thread slept never waited for the disk.
    const uint64_t due = std::max(cursor_.at, to - 2 * wakesEvery);
    if (waiting(*unit, due) <= disk.settings.cacheSize) {
      readCapture(*unit, cursor_, end, atOnce, {}, bytes_, blocks_);
    } else if (disk.settings.stopIfCacheFull) {
      disk.stopAt = cursor_.at;
    } else {
      disk.dropped += waiting(*unit, end);
      loseCapture(*unit, cursor_, end);
    }
    const Edge edge = disk.counts.next;
    if (cursor_.at >= edge.at && detectorsAreReady(*unit, edge.number - 1)) {
      closeSecond(*unit, disk.counts, cursor_);
      writeSecond(*unit, edge.number);
    }
    caughtUp_ = cursor_.at >= (disk.stopAt ? disk.stopAt : to);
    over_ = (disk.stopAt || processEnds) && caughtUp_;
    disk.waiting = bytes_.size() + waiting(*unit, to);
    disk.written = files_->written();
    disk.files = files_->closed();

    header_.clear();
    writeNextHeader(*unit, header_);
    return true;
  }

  // The bytes that wait for a slow disk: what came until `to`, as far as the host got it.
  uint64_t waiting(Unit& unit, uint64_t to) const {
    uint64_t came = 0;
    for (int port = 0; port < 2; ++port) came += tally(unit, port, cursor_.at, to).bytes;
    constexpr uint64_t byteTime = 8000;  // ns at 1 Mbit/s
    return std::min(came, (to - cursor_.at) * unit.stream.path.ceiling / byteTime);
  }

  // False while the figures of that second are still worked out.
  bool detectorsAreReady(Unit& unit, uint64_t number) const {
    return !writesDetectorRecords(unit) ||
           (prepareSeconds(unit, 0, number) && prepareSeconds(unit, 1, number));
  }

  // The blocks that come with every full second.
  void writeSecond(Unit& unit, uint64_t number) {
    DiskState& disk = unit.disk;
    const bool ownCounts = has(unit, Feature::DriverStatistics);
    for (int port = 0; port < 2; ++port) {
      if (disk.withoutStatistics && ownCounts) break;
      if (ownCounts) {
        const SeenFrames& seen = disk.counts.seen[port];
        writeStatistics(unit, port, number, clockSentence(unit), seen.received,
                        droppedFrames(unit, disk.counts, port), seen.accepted);
      } else if (disk.pushed.fresh) {
        const KelvaneApiCaptureStats& stats = disk.pushed.stats;
        writeStatistics(unit, port, number, disk.pushed.clock, stats.received[port],
                        stats.dropped[port], stats.accepted[port]);
      }
    }
    disk.pushed.fresh = false;
    for (const int port : {1, 0}) {
      if (!writesDetectorRecords(unit) || !detectorSaw(unit, port, number - 1)) continue;
      writeDetectorBlock(unit, port, number - 1, bytes_);
      blocks_.push_back({cursor_.at, bytes_.size()});
      ++disk.detectorRecords;
    }
  }

  void writeStatistics(const Unit& unit, int port, uint64_t number, const std::string& clock,
                       uint64_t received, uint64_t dropped, uint64_t accepted) {
    enum Option : uint16_t { Comment = 1, Received = 4, Dropped = 5, Accepted = 6 };
    {
      BlockWriter block(bytes_, InterfaceStatistics);
      block.u32(interfaceOf(unit, port));
      block.stamp(number * second);
      block.option(Comment, clock);
      block.numberOption(Received, received);
      if (dropped != UINT64_MAX) block.numberOption(Dropped, dropped);
      block.numberOption(Accepted, accepted);
      block.endOptions();
    }
    blocks_.push_back({cursor_.at, bytes_.size()});
  }

  void finish() {
    Hold hold(Mark::Quiet);
    Unit* unit = unitNamed(name_);
    if (!unit) return;
    if (!unit->disk.running) releaseJob(*unit, "disk");
    if (!isMine(*unit)) return;
    DiskState& disk = unit->disk;
    disk.written = files_->written();
    disk.files = files_->closed();
    disk.waiting = 0;
    disk.error = error_;
    disk.running = false;
    releaseJob(*unit, "disk");
  }

  const std::string name_;
  const uint64_t startedAt_, bootedAt_;
  const std::unique_ptr<CaptureFiles> files_;
  CaptureCursor cursor_;
  bool caughtUp_ = true, over_ = false;
  int32_t error_ = Success;
  std::vector<uint8_t> bytes_, header_;
  std::vector<BlockEnd> blocks_;
};

// A process that ends by itself closes its files.
void endWriters() {
  processEnds = true;
  constexpr int longest = 2000;
  for (int waited = 0; writers && waited < longest; ++waited) pause(millisecond);
}

}  // namespace

void startDiskWriter(const Unit& unit, const CaptureCursor& cursor,
                     std::unique_ptr<CaptureFiles> files) {
  static const bool ends = std::atexit(endWriters) == 0;
  (void)ends;
  auto* writer = new DiskWriter(unit, cursor, std::move(files));
  ++writers;
  std::thread([writer] {
    writer->run();
    delete writer;
    --writers;
  }).detach();
}
