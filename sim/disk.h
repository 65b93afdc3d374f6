// The capture to disk. A thread of the process that started it writes the files.
#pragma once

#include "capture.h"
#include "fileheader.h"
#include "subject.h"

struct DiskSettings {
  bool loop, stopIfCacheFull, fullFrame, alignToClock, localNames;
  uint64_t fileSize;   // 0: no limit
  uint64_t cacheSize;
  uint32_t files;      // 0: no limit
  uint32_t seconds;    // of a file; 0: no limit
  char folder[4096];
  char pattern[256];
};

// Counts that the host pushes for a driver that does not count by itself.
struct PushedStatistics {
  bool fresh;
  KelvaneApiCaptureStats stats;  // its text lies below
  char clock[512];
};

struct DiskState {
  bool configured;
  DiskSettings settings;
  CaptureTexts texts;
  bool withoutStatistics;
  bool withDetector;
  PushedStatistics pushed;

  bool running;
  uint64_t stopAt;   // 0: it goes on
  bool failed;       // a start that failed bars the next until a stop
  int32_t error;
  uint64_t waiting;  // bytes on their way to the disk
  uint64_t written, dropped, files;
  uint32_t detectorRecords;
  CaptureCounts counts;  // when they started tells one capture from the next
};

KELVANE_SUBJECT(disk)

// Whether a capture to disk runs, in whatever process.
bool diskRuns(Unit& unit);
// What the unit's next file begins with.
void writeNextHeader(Unit& unit, std::vector<uint8_t>& out);
bool writesDetectorRecords(const Unit& unit);
// Ends what a dead process had running.
void diskHalt(Unit& unit);
// The next start was ordered to fail with this code.
void diskStartFailed(Unit& unit, int32_t code);
