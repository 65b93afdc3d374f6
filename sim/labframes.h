// The frames of the traffic profiles.
#pragma once

#include "frames.h"

// The list that goes round in the laboratory: at least one frame of every class that the type filter
// knows. Port A carries what the hosts 10.0.0.5 to 10.0.0.10 send, port B the answers to them.
std::vector<ReadyFrame> labFrames(int port);
// One frame each that is too short, too long, and meant to arrive with a bad FCS.
std::vector<ReadyFrame> oddFrames(int port);
// A frame of a burst, 1514 bytes from the host 10.0.0.`sender`.
ReadyFrame burstFrame(uint8_t sender);
// One frame of each kind of tunnel that ends at 10.0.0.5.
std::vector<ReadyFrame> tunnelFrames();
// Somebody looks for 10.0.0.5: an ARP request and a ping.
std::vector<ReadyFrame> askingFrames(uint16_t vlan);
// UDP frames of these lengths on the wire, FCS included.
std::vector<ReadyFrame> plainFrames(int port, const std::vector<uint32_t>& lengths);
