// Figures of a detector's second that are given by order, as a text like "bursts=3 win=1,2,3".
#pragma once

#include <string_view>

#include "seconds.h"

struct SecondOrder {
  uint32_t sequence = 0;  // of the first such second; 0: it goes on as it is
  SecondFigures figures = {};
};
// False for a text that does not name figures.
bool parseSecond(std::string_view text, SecondOrder& out);
