#include "capturefiles.h"

#include <fcntl.h>
#include <time.h>
#include <unistd.h>

#include <cerrno>

#include "state.h"

namespace {

tm calendar(uint64_t moment, bool local) {
  const time_t seconds = time_t(moment / second);
  tm out;
  if (local) {
    localtime_r(&seconds, &out);
  } else {
    gmtime_r(&seconds, &out);
  }
  return out;
}

std::string fileName(const std::string& pattern, uint32_t number, const tm& time) {
  std::string name;
  for (size_t at = 0; at < pattern.size(); ++at) {
    if (pattern[at] != '%') {
      name += pattern[at];
      continue;
    }
    switch (pattern[++at]) {
      case 'N': name += format("%05u", number); break;
      case 'Y': name += format("%04d", time.tm_year + 1900); break;
      case 'y': name += format("%02d", time.tm_year % 100); break;
      case 'M': name += format("%02d", time.tm_mon + 1); break;
      case 'D': name += format("%02d", time.tm_mday); break;
      case 'H': name += format("%02d", time.tm_hour); break;
      case 'm': name += format("%02d", time.tm_min); break;
      case 's': name += format("%02d", time.tm_sec); break;
    }
  }
  return name;
}

}  // namespace

bool isFilePattern(const std::string& pattern) {
  if (pattern.empty() || pattern.find_first_of("/\\") != pattern.npos) return false;
  for (size_t at = pattern.find('%'); at != pattern.npos; at = pattern.find('%', at + 2)) {
    const char letter = at + 1 < pattern.size() ? pattern[at + 1] : '?';
    if (!std::strchr("NYyMDHms", letter)) return false;
  }
  return true;
}

Writing CaptureFiles::open(const std::vector<uint8_t>& header, uint64_t moment) {
  const std::string path =
      std::string(settings_.folder) + "/" +
      fileName(settings_.pattern, ++number_, calendar(moment, settings_.localNames));
  file_ = ::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644);
  if (file_ < 0) return Writing::Failed;
  if (settings_.loop && settings_.files) {
    ring_.push_back(path);
    for (; ring_.size() > settings_.files; ring_.pop_front()) unlink(ring_.front().c_str());
  }
  size_ = 0;
  hasBlocks_ = false;
  endsAt_ = 0;
  if (settings_.seconds) {
    const uint64_t length = settings_.seconds * second;
    const tm local = calendar(moment, true);
    const uint64_t today =
        uint64_t((local.tm_hour * 60 + local.tm_min) * 60 + local.tm_sec) * second + moment % second;
    endsAt_ = moment + length - (settings_.alignToClock ? today % length : 0);
  }
  return write(header.data(), header.size()) ? Writing::GoesOn : Writing::Failed;
}

Writing CaptureFiles::next(const std::vector<uint8_t>& header, uint64_t moment) {
  close();
  const bool last = !settings_.loop && settings_.files && number_ >= settings_.files;
  return last ? Writing::Finished : open(header, moment);
}

Writing CaptureFiles::add(const std::vector<uint8_t>& bytes, const std::vector<BlockEnd>& blocks,
                          const std::vector<uint8_t>& header, uint64_t moment) {
  size_t from = 0;   // what lies before is written
  size_t begin = 0;  // of the block
  for (const BlockEnd& block : blocks) {
    const uint64_t size = size_ + (block.end - from);
    const bool full = settings_.fileSize && size > settings_.fileSize && hasBlocks_;
    if (full || isDue(block.at)) {
      if (!write(&bytes[from], begin - from)) return Writing::Failed;
      from = begin;
      const Writing writing = next(header, block.at);
      if (writing != Writing::GoesOn) return writing;
    }
    hasBlocks_ = true;
    begin = block.end;
  }
  if (!write(bytes.data() + from, bytes.size() - from)) return Writing::Failed;
  return isDue(moment) ? next(header, moment) : Writing::GoesOn;
}

bool CaptureFiles::write(const uint8_t* bytes, size_t length) {
  const uint64_t whole = size_;
  while (length) {
    const ssize_t done = ::write(file_, bytes, length);
    if (done < 0 && errno == EINTR) continue;
    if (done <= 0) {
      // A disk that is full leaves no piece of a block behind.
      if (::ftruncate(file_, off_t(whole)) == 0) {
        written_ -= size_ - whole;
        size_ = whole;
      }
      return false;
    }
    bytes += done;
    length -= size_t(done);
    size_ += uint64_t(done);
    written_ += uint64_t(done);
  }
  return true;
}

void CaptureFiles::close() {
  if (file_ < 0) return;
  ::close(file_);
  file_ = -1;
  ++closed_;
}
