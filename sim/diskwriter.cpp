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
  DiskWriter(Unit& unit, std::unique_ptr<CaptureFiles> files)
      : name_(unit.name), startedAt_(unit.disk.counts.startedAt), bootedAt_(unit.bootedAt),
        files_(std::move(files)) {
    cursor_ = cursorAt(startedAt_);
    findEdge(unit, cursor_.at);
  }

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

  // The next full second of the unit's clock.
  void findEdge(Unit& unit, uint64_t moment) {
    edgeNumber_ = (unitTime(unit, moment) + millisecond) / second + 1;
    edge_ = momentOf(unit, edgeNumber_ * second);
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
    const uint64_t end = std::min(to, edge_);
    uint64_t dropped[2] = {};
    if (disk.counts.silent) {
      cursor_.at = end;
    } else {
      readCapture(*unit, cursor_, end, atOnce, {}, dropped, bytes_, blocks_);
    }
    for (int port = 0; port < 2; ++port) unit->statistics.counts[port].dropped += dropped[port];
    if (cursor_.at >= edge_ && closeSecond(*unit)) findEdge(*unit, edge_);
    caughtUp_ = cursor_.at >= to;
    over_ = (disk.stopAt || processEnds) && caughtUp_;
    keepCache(*unit, to);
    disk.written = files_->written();
    disk.files = files_->closed();

    header_.clear();
    writeNextHeader(*unit, header_);
    return true;
  }

  // What waits for a slow disk must fit into the cache.
  void keepCache(Unit& unit, uint64_t to) {
    DiskState& disk = unit.disk;
    disk.waiting = bytes_.size();
    if (caughtUp_) return;
    for (int port = 0; port < 2; ++port) disk.waiting += tally(unit, port, cursor_.at, to).bytes;
    if (disk.waiting <= disk.settings.cacheSize) return;
    if (disk.settings.stopIfCacheFull) {
      disk.stopAt = cursor_.at;
      return;
    }
    disk.dropped += disk.waiting - bytes_.size();
    cursor_ = cursorAt(to);
    findEdge(unit, to);
  }

  // The blocks that come with every full second; false while they are still worked out.
  bool closeSecond(Unit& unit) {
    DiskState& disk = unit.disk;
    const bool detector = writesDetectorRecords(unit);
    if (detector && !(prepareSeconds(unit, 0) && prepareSeconds(unit, 1))) return false;
    updateCounts(unit, disk.counts, edge_);
    const bool ownCounts = has(unit, Feature::DriverStatistics);
    for (int port = 0; port < 2; ++port) {
      if (disk.withoutStatistics && ownCounts) break;
      if (ownCounts) {
        const CaptureCounts& counts = disk.counts;
        writeStatistics(unit, port, edgeNumber_ * second, clockSentence(unit),
                        counts.received[port], droppedFrames(unit, counts, port),
                        counts.accepted[port]);
      } else if (disk.pushed.fresh) {
        const KelvaneApiCaptureStats& stats = disk.pushed.stats;
        writeStatistics(unit, port, edgeNumber_ * second, disk.pushed.clock, stats.received[port],
                        stats.dropped[port], stats.accepted[port]);
      }
    }
    disk.pushed.fresh = false;
    for (const int port : {1, 0}) {
      if (!detector || !detectorSaw(unit, port, edgeNumber_ - 1)) continue;
      writeDetectorBlock(unit, port, edgeNumber_ - 1, bytes_);
      blocks_.push_back({edge_, bytes_.size()});
      ++disk.detectorRecords;
    }
    return true;
  }

  void writeStatistics(const Unit& unit, int port, uint64_t stamp, const std::string& clock,
                       uint64_t received, uint64_t dropped, uint64_t accepted) {
    enum Option : uint16_t { Comment = 1, Received = 4, Dropped = 5, Accepted = 6 };
    {
      BlockWriter block(bytes_, InterfaceStatistics);
      block.u32(interfaceOf(unit, port));
      block.stamp(stamp);
      block.option(Comment, clock);
      block.numberOption(Received, received);
      if (dropped != UINT64_MAX) block.numberOption(Dropped, dropped);
      block.numberOption(Accepted, accepted);
      block.endOptions();
    }
    blocks_.push_back({edge_, bytes_.size()});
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
  uint64_t edge_, edgeNumber_;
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

void startDiskWriter(Unit& unit, std::unique_ptr<CaptureFiles> files) {
  static const bool ends = std::atexit(endWriters) == 0;
  (void)ends;
  auto* writer = new DiskWriter(unit, std::move(files));
  ++writers;
  std::thread([writer] {
    writer->run();
    delete writer;
    --writers;
  }).detach();
}
