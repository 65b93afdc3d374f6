// Tunnel termination: an address that a port answers for, and the stage in front of it that lets one
// tunnel through and cuts its outer headers off.
#pragma once

#include <vector>

#include "ports.h"
#include "subject.h"
#include "wire.h"

struct TunnelEndpoint {
  bool enabled;
  uint8_t ip[4];
  uint16_t vlan;
  uint64_t since;
  uint64_t countedTo;
  uint16_t requests, replies, echoes;
};

struct TunnelState {
  TunnelEndpoint endpoint[2];
  // The cut itself lies in the registers; these are its counters up to a moment.
  uint64_t cutCountedTo[2];
};

KELVANE_SUBJECT(tunnel)

// ---- For the wire ----

// Every frame that reaches a port before the endpoint and the cut see it, without what a tunnel
// endpoint at the far end sends; given by the wire.
void visitArrivals(Unit& unit, int port, uint64_t from, uint64_t to, const VisitFrame& visit,
                   const IsWanted& isWanted);
void visitArrivalKinds(Unit& unit, int port, uint64_t from, uint64_t to, const VisitKind& visit);

// What the endpoint of a port sends within a stretch of its link: announcements and answers.
void visitEndpointFrames(Unit& unit, int port, const Span& span, const VisitFrame& visit);

enum class CutVerdict : uint8_t { Pass, Cut, Missed, Drop };
bool cutIsArmed(const Unit& unit, int port);
// What the cut does with a frame; one that is too short to be cut passes whole.
CutVerdict judge(const Unit& unit, int port, const uint8_t* frame, uint32_t length);
// The frame as it goes on after the verdict `Cut`.
std::vector<uint8_t> cutFrame(const Unit& unit, int port, const uint8_t* frame, uint32_t length);
