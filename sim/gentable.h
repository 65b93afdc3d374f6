// The generator's table as the hardware lays it out.
#pragma once

#include <vector>

#include "generator.h"

// A field that changes from one sending of its row to the next.
struct ChangingField {
  uint8_t mode;  // 0 none, 1 up, 2 down, 3 random
  uint32_t offset;
  uint32_t first;  // its value in the first sending
};

struct GeneratorRow {
  const uint8_t* bytes;
  uint32_t length;
  uint64_t gapWords;
  uint64_t gapMaxWords;  // above `gapWords`: drawn anew for every sending
  uint8_t port;
  bool raw;  // the bytes hold their own preamble and FCS
  bool badFcs;
  ChangingField source, destination;          // 4 bytes each
  ChangingField sourcePort, destinationPort;  // 2 bytes each
  uint32_t checksums[2];  // offsets, 0 for none: of the addresses, of everything
};

// False when the hardware cannot hold or send the rows. Without `withBytes` the frame memory stays.
bool encodeTable(const KelvaneApiPktGen10GFrameEx2* frames, uint32_t count, bool withBytes,
                 GeneratorTable& out);
// The rows point into the table.
std::vector<GeneratorRow> decodeTable(const GeneratorTable& table);
