// Disturbance that anybody can work out again: the same seed gives the same value in every process.
#pragma once

#include <cstdint>

// Evenly spread between -1 and 1.
inline double noiseOf(uint64_t seed) {
  uint64_t mixed = (seed + 1) * 0x9E3779B97F4A7C15;
  mixed = (mixed ^ mixed >> 30) * 0xBF58476D1CE4E5B9;
  mixed = (mixed ^ mixed >> 27) * 0x94D049BB133111EB;
  return double((mixed ^ mixed >> 31) >> 11) / double(uint64_t(1) << 52) - 1;
}
