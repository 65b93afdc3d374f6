// What the microburst detector finds in one second of a port.
#pragma once

#include <vector>

#include "subject.h"

constexpr uint32_t durationBins = 12;
constexpr uint32_t burstSenders = 6;  // kept of one burst
constexpr uint32_t recordedBursts = 64;  // kept of one second

struct SenderName {
  uint8_t mac[6];
  uint8_t ip[16];  // an IPv4 address in its last four bytes
  bool hasIp, isIpv4;
};

struct BurstSender {
  SenderName name;
  uint32_t bytes, packets;
};

struct BurstFigures {
  uint64_t startedAt;  // ns of the unit's clock
  uint32_t clocks, bytes, packets, peakBytes, saturatedClocks;
  uint32_t senderCount;
  BurstSender senders[burstSenders];
};

struct SenderFigures {
  bool multi;  // bursts without a sender that has more than half of them
  SenderName name;
  uint32_t bursts;
  uint32_t saturatedSum, saturatedMin, saturatedMax;
  uint32_t bytesSum, bytesMin, bytesMax;
  uint32_t clocksSum, maxLoadBytes, maxLoadClocks;
};

struct SecondFigures {
  uint32_t bursts, saturatedClocks, bytes, packets, peakBytes, longestClocks, wireBytes;
  uint32_t histogram[durationBins];
  uint32_t tierPeaks[4];
  uint32_t windowPeaks[3];
  // Idle bytes between frames, without the terminate byte.
  uint32_t gapMin, gapMax, shortGaps, gaps;
  uint64_t gapSum, gapSquares;
  uint32_t unattributed;
  std::vector<SenderFigures> senders;
  std::vector<BurstFigures> recorded;
};
constexpr uint32_t noGap = 0xffff;

// The detector measures the port against 1 Gb/s.
bool measures1G(Unit& unit, int port);
// It did so in a finished second of the unit's clock, given as its number.
bool measured1G(Unit& unit, int port, uint64_t number);
constexpr double bytesPerClock(bool oneGig) { return oneGig ? 0.8 : 8.0; }

// Works on the figures of a finished second of the unit's clock, given as its number; true once they
// are ready. A second at line rate takes many calls: let go of the lock between them.
bool prepareSecond(Unit& unit, int port, uint64_t number);
// The figures, whatever it takes.
const SecondFigures& figuresOf(Unit& unit, int port, uint64_t number);
