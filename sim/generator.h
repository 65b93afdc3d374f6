// The frame generator of the SFP units: a table of frames that one engine sends in turn.
//
// Its tables lie in the unit as the hardware reads them, behind a window of registers. The library's
// load call and a program that writes the window fill the same bytes. Every start is kept as a run
// with the table it sent, so that the far end of the wire can tell at any time what arrived.
#pragma once

#include "ports.h"
#include "subject.h"
#include "wire.h"

constexpr uint32_t generatorRows = 255;

struct GeneratorTable {
  uint8_t frames[16384];
  uint8_t descriptors[2048];  // 8 bytes a row, ended by one without its valid bit
  uint8_t modifiers[8192];    // 32 bytes a row
  uint8_t gapMaxima[2048];    // 4 bytes a row
};

struct GeneratorRun {
  uint64_t from;     // `neverBegins` where it waits for a PPS that is not there
  uint64_t to;       // stopped then; 0: nobody stopped it
  uint64_t count;    // frames after which it ends by itself; 0: none
  uint32_t gapWords;
  uint8_t route;     // 1 port A, 2 port B, 3 both, 4 each row's own
  uint8_t table;
  bool oneGig[2];
  bool silent;       // the unit passes its ports' traffic through and sends none of its own
  bool everySecond;  // starts anew with each second
  uint32_t stallBytes;
  uint64_t sentBefore;  // by the runs that this one goes on with
  KelvaneApiPktGenProfile profile;
};
constexpr uint64_t neverBegins = UINT64_MAX;
constexpr uint32_t generatorRuns = 32;
constexpr uint32_t generatorTables = 16;

struct GeneratorState {
  GeneratorTable table;  // as it is loaded now
  bool tableSent;        // the newest run sent it as it is
  uint32_t route;
  KelvaneApiPktGenProfile profile;
  bool ppsEnabled;
  int32_t leadNs;
  uint64_t ppsSince;
  bool waiting;          // started while its function bit was down: it begins when that rises
  uint32_t waitingGap;
  uint64_t waitingCount;
  uint32_t stallBytes;   // the engine hangs on longer frames; 0: on none

  GeneratorRun runs[generatorRuns];  // newest last
  uint32_t runCount;
  GeneratorTable tables[generatorTables];
};

KELVANE_SUBJECT(generator)

// Ends what a dead process had half written.
void generatorHalt(Unit& unit);

// The frames that leave a port within a stretch of its link: their sums, one by one, and row by row.
Tally generatorFrames(Unit& unit, int port, const Span& span);
void visitGeneratorFrames(Unit& unit, int port, const Span& span, const VisitFrame& visit,
                          const IsWanted& isWanted);
void visitGeneratorKinds(Unit& unit, int port, const Span& span, const VisitKind& visit);
