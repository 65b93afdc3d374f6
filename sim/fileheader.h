// What a capture file says about itself: its section header, its interfaces and their texts.
#pragma once

#include <string>
#include <vector>

#include "subject.h"

// Texts that the host gave; empty ones are made from the unit.
struct CaptureTexts {
  bool given, automatic;
  uint32_t fcsLength;
  uint64_t speed[2];
  char hardware[128], os[128], application[256], comment[1024], clock[512], port[2][256],
      filter[1024];
};

enum class DetectorFaces { Without, With };
// The blocks that a file begins with; `linkType` is that of the ports' frames.
void writeFileHeader(Unit& unit, const CaptureTexts& texts, uint32_t linkType, DetectorFaces faces,
                     std::vector<uint8_t>& out);

// How far the unit's time stamps can be trusted now.
std::string clockSentence(Unit& unit);
// The same as bits, with the deviation from the PPS in ps.
uint32_t clockWord(Unit& unit, int32_t& deviation);
