// Eye sweeps of the SFP links.
//
// Each receiver has a second sampler that counts errors off the centre of the eye. A sweep walks it
// over a grid and sends what it counted as Ethernet frames, a band of rows at a time.
#pragma once

#include <functional>
#include <vector>

#include "subject.h"

// The link's eye: jitter in ps, opening and noise in voltage codes.
struct EyeModel {
  double deterministic, random, opening, noise;
};

enum class EyeFault : uint8_t { None, Silent, Lost, NoBand, Twice, First };

constexpr uint32_t eyeBands = 5;

struct EyeSweep {
  uint64_t startedAt;
  uint64_t cutAt;  // replaced, aborted or truncated then; 0: it ran to its end
  uint8_t port, prescale, columns, rows, step;
  bool oneGig, armed;
  uint16_t sequence;              // of its first band
  uint64_t bandSentAt[eyeBands];  // 0: there is no such band
  EyeModel model;
  EyeFault fault;
};
constexpr uint32_t eyeSweeps = 4;

struct EyeState {
  EyeModel model[2];
  EyeFault fault;
  bool gridSwept;      // since boot
  bool wedged;         // old builds: a cut frame keeps all further sweeps silent until a restart
  uint16_t sequence;   // of the next frame
  uint64_t flushedAt;  // the capture ring was last emptied
  // The sampler's power bit takes effect with the next change of the port's PCS.
  bool powerBit[2];
  uint64_t powerSetAt[2];
  bool powered[2];  // before that change
  EyeSweep sweeps[eyeSweeps];  // newest last
};

KELVANE_SUBJECT(eye)

// A transceiver word was written; the sweeps are armed and, on old builds, run through these.
void eyeTransceiverWritten(Unit& unit, int port, uint16_t address);

// A frame of a sweep without its FCS.
struct EyeFrame {
  uint64_t at;
  int port;
  std::vector<uint8_t> bytes;
};
// Hands over the frames that were sent in [from, to), oldest first. How they travel is the stream's
// business: sections of their own from FPGA 480 on, packets of the memory capture before.
void eyeFrames(Unit& unit, uint64_t from, uint64_t to,
               const std::function<void(const EyeFrame&)>& take);
