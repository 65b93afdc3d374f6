// The type mask, the field record and the pattern, live and saved.
#pragma once

#include "subject.h"

constexpr uint32_t fieldRecordLength = 64;

struct FilterSet {
  uint64_t types;                     // bit of a class set: its frames pass
  uint8_t fields[fieldRecordLength];
  int32_t fieldsEnabled;
  KelvaneApiDpiFilter pattern;
};

struct FiltersState {
  FilterSet live, saved;
};

KELVANE_SUBJECT(filters)

// Whether a frame that arrived (from its destination address to before the FCS) gets past the
// unit's filters into its captures. The feature block's rules on ports and lengths come after it.
bool passesFilters(const Unit& unit, const uint8_t* frame, uint32_t length, bool fcsGood);
// The classes of a good frame, as bits of the type mask.
uint64_t frameClasses(const Unit& unit, const uint8_t* frame, uint32_t length);
