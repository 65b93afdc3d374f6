#include "tunnel.h"

#include <algorithm>

#include "registers.h"
#include "state.h"

namespace {

// ---- The cut, as it lies in the registers of each port ----

constexpr uint16_t cutRegisters[2] = {0x0188, 0x01c0};
constexpr uint32_t cutRules = 16;
constexpr uint32_t headerAt = 34, countersAt = 48, blockSize = 54;
constexpr uint32_t headerSize = 14;
enum CutControl : uint8_t { CutMatching = 0x01, DropOthers = 0x02, MakeHeader = 0x04, KeepArp = 0x08 };
constexpr uint8_t ruleUsed = 0x80;

const uint8_t* cutOf(const Unit& unit, int port) { return unit.registers + cutRegisters[port]; }
uint8_t* cutOf(Unit& unit, int port) { return unit.registers + cutRegisters[port]; }

void countUp(uint8_t* counter, uint64_t count) {
  storeAs(counter, uint16_t(loadAs<uint16_t>(counter) + count));
}

// Brings the 16-bit counters of the port's cut up to now.
void countCuts(Unit& unit, int port) {
  const uint64_t moment = now();
  uint64_t& from = unit.tunnel.cutCountedTo[port];
  if (cutIsArmed(unit, port)) {
    uint8_t* counters = cutOf(unit, port) + countersAt;
    visitArrivalKinds(unit, port, from, moment, [&](const SentFrame& frame, uint64_t count) {
      const CutVerdict verdict = judge(unit, port, frame.bytes, frame.length);
      if (verdict == CutVerdict::Cut) countUp(counters, count);
      if (verdict == CutVerdict::Drop) countUp(counters + 2, count);
      if (verdict == CutVerdict::Missed) countUp(counters + 4, count);
    });
  }
  from = moment;
}

void clearCutCounters(Unit& unit, int port) {
  std::memset(cutOf(unit, port) + countersAt, 0, blockSize - countersAt);
  unit.tunnel.cutCountedTo[port] = now();
}

// ---- The endpoint ----

constexpr uint64_t announceEvery = 30 * second;
constexpr uint64_t answersAfter = 10'000;
constexpr uint32_t shortestFrame = 60;
constexpr uint16_t vlanTag = 0x8100, serviceTag = 0x88a8, arp = 0x0806, ipv4 = 0x0800;
constexpr uint32_t arpSize = 28;

uint16_t big16(const uint8_t* at) { return uint16_t(at[0] << 8 | at[1]); }
void putBig16(uint8_t* at, uint32_t value) {
  at[0] = uint8_t(value >> 8);
  at[1] = uint8_t(value);
}

// Port B answers with the address after the unit's own.
void addressOf(const Unit& unit, int port, uint8_t* mac) {
  std::memcpy(mac, unit.mac, 6);
  for (int i = 5; port && i >= 0 && ++mac[i] == 0; i--) continue;
}

uint16_t checksum(const uint8_t* bytes, uint32_t length) {
  uint32_t sum = 0;
  for (uint32_t i = 0; i < length; i++) sum += i % 2 ? bytes[i] : bytes[i] << 8;
  while (sum >> 16) sum = (sum & 0xffff) + (sum >> 16);
  return uint16_t(~sum);
}

std::vector<uint8_t> announcement(const Unit& unit, int port) {
  const TunnelEndpoint& endpoint = unit.tunnel.endpoint[port];
  std::vector<uint8_t> frame(6, 0xff);
  uint8_t mac[6];
  addressOf(unit, port, mac);
  const auto add = [&](const void* bytes, size_t size) {
    frame.insert(frame.end(), static_cast<const uint8_t*>(bytes),
                 static_cast<const uint8_t*>(bytes) + size);
  };
  add(mac, 6);
  if (endpoint.vlan) {
    const uint8_t tag[4] = {0x81, 0x00, uint8_t(endpoint.vlan >> 8), uint8_t(endpoint.vlan)};
    add(tag, 4);
  }
  const uint8_t request[10] = {0x08, 0x06, 0, 1, 0x08, 0x00, 6, 4, 0, 1};
  const uint8_t nobody[6] = {};
  add(request, sizeof request);
  add(mac, 6);
  add(endpoint.ip, 4);
  add(nobody, 6);
  add(endpoint.ip, 4);
  frame.resize(shortestFrame + (endpoint.vlan ? 4 : 0));
  return frame;
}

enum class Answer { None, Arp, Echo };

// Turns a request for the port's address into its answer, in the VLAN it came in.
Answer answer(const Unit& unit, int port, std::vector<uint8_t>& frame) {
  const TunnelEndpoint& endpoint = unit.tunnel.endpoint[port];
  uint32_t at = 12;
  while (at + 6 <= frame.size() && (big16(&frame[at]) == vlanTag || big16(&frame[at]) == serviceTag)) {
    at += 4;
  }
  const uint16_t type = at + 2 <= frame.size() ? big16(&frame[at]) : 0;
  uint8_t* body = frame.data() + at + 2;
  const size_t left = frame.size() - std::min<size_t>(frame.size(), at + 2);
  uint8_t mac[6];
  addressOf(unit, port, mac);

  if (type == arp && left >= arpSize && big16(body + 6) == 1 &&
      std::memcmp(body + 24, endpoint.ip, 4) == 0) {
    putBig16(body + 6, 2);
    std::memcpy(body + 18, body + 8, 10);
    std::memcpy(body + 8, mac, 6);
    std::memcpy(body + 14, endpoint.ip, 4);
    std::memcpy(frame.data(), body + 18, 6);
    std::memcpy(frame.data() + 6, mac, 6);
    return Answer::Arp;
  }

  const uint32_t header = type == ipv4 && left >= 20 ? (body[0] & 0x0f) * 4u : 0;
  const bool isPing = header >= 20 && left >= header + 8 && body[9] == 1 && body[header] == 8 &&
                      std::memcmp(body + 16, endpoint.ip, 4) == 0;
  if (!isPing || !has(unit, Feature::EndpointPing)) return Answer::None;
  const uint32_t total = std::min<uint32_t>(big16(body + 2), uint32_t(left));
  if (total < header + 8) return Answer::None;
  std::memcpy(frame.data(), frame.data() + 6, 6);
  std::memcpy(frame.data() + 6, mac, 6);
  std::memcpy(body + 16, body + 12, 4);
  std::memcpy(body + 12, endpoint.ip, 4);
  body[8] = 64;
  putBig16(body + 10, 0);
  putBig16(body + 10, checksum(body, header));
  body[header] = 0;
  putBig16(body + header + 2, 0);
  putBig16(body + header + 2, checksum(body + header, total - header));
  return Answer::Echo;
}

// What a frame is answered with, and how.
Answer answerTo(const Unit& unit, int port, const SentFrame& frame, std::vector<uint8_t>& reply) {
  if (frame.badFcs) return Answer::None;
  reply.assign(frame.bytes, frame.bytes + frame.length);
  const Answer kind = answer(unit, port, reply);
  if (reply.size() < shortestFrame) reply.resize(shortestFrame);
  return kind;
}

// The answers to what arrived in [from, to).
void visitAnswers(Unit& unit, int port, uint64_t from, uint64_t to, const VisitFrame& visit) {
  std::vector<uint8_t> reply;
  const auto isAnswered = [&](const SentFrame& frame) {
    return answerTo(unit, port, frame, reply) != Answer::None;
  };
  const auto take = [&](const SentFrame& frame) {
    if (!isAnswered(frame)) return;
    visit({frame.at + answersAfter, reply.data(), uint32_t(reply.size()), false});
  };
  visitArrivals(unit, port, from, to, take, isAnswered);
}

void countAnswers(Unit& unit, int port) {
  TunnelEndpoint& endpoint = unit.tunnel.endpoint[port];
  if (!endpoint.enabled) return;
  const uint64_t moment = now();
  std::vector<uint8_t> reply;
  visitArrivalKinds(unit, port, endpoint.countedTo, moment,
                    [&](const SentFrame& frame, uint64_t count) {
                      const Answer kind = answerTo(unit, port, frame, reply);
                      if (kind == Answer::Echo) endpoint.echoes += uint16_t(count);
                      if (kind != Answer::Arp) return;
                      endpoint.requests += uint16_t(count);
                      endpoint.replies += uint16_t(count);
                    });
  endpoint.countedTo = moment;
}

bool isWritable(const KelvaneApiTunnelCut& cut) {
  if (cut.ruleCount > cutRules || cut.offset > 0xff) return false;
  for (uint32_t i = 0; i < cut.ruleCount; i++) {
    if (cut.ruleOffset[i] >= ruleUsed || cut.ruleValue[i] > 0xff) return false;
  }
  return true;
}

}  // namespace

// ---- What the wire asks ----

bool cutIsArmed(const Unit& unit, int port) { return cutOf(unit, port)[0] != 0; }

CutVerdict judge(const Unit& unit, int port, const uint8_t* frame, uint32_t length) {
  const uint8_t* cut = cutOf(unit, port);
  for (uint32_t i = 0; i < cutRules; i++) {
    const uint8_t* rule = cut + 2 + i * 2;
    if (!(rule[0] & ruleUsed)) continue;
    const uint32_t at = rule[0] & ~ruleUsed;
    if (at < length && frame[at] == rule[1]) continue;
    const bool kept = cut[0] & KeepArp && length >= 14 && big16(frame + 12) == arp;
    return cut[0] & DropOthers && !kept ? CutVerdict::Drop : CutVerdict::Pass;
  }
  if (!(cut[0] & CutMatching)) return CutVerdict::Pass;
  return length < cut[1] + headerSize ? CutVerdict::Missed : CutVerdict::Cut;
}

std::vector<uint8_t> cutFrame(const Unit& unit, int port, const uint8_t* frame, uint32_t length) {
  const uint8_t* cut = cutOf(unit, port);
  std::vector<uint8_t> rest(frame + cut[1], frame + length);
  if (cut[0] & MakeHeader) std::memcpy(rest.data(), cut + headerAt, headerSize);
  return rest;
}

void visitEndpointFrames(Unit& unit, int port, const Span& span,
                         const VisitFrame& visit) {
  const TunnelEndpoint& endpoint = unit.tunnel.endpoint[port];
  if (!endpoint.enabled || span.to <= endpoint.since) return;
  const uint64_t from = std::max(span.from, endpoint.since);
  const uint64_t waited = from - endpoint.since;
  const std::vector<uint8_t> greeting = announcement(unit, port);
  uint64_t next = endpoint.since + (waited + announceEvery - 1) / announceEvery * announceEvery;
  const auto announceUntil = [&](uint64_t moment) {
    for (; next < moment; next += announceEvery) {
      visit({next, greeting.data(), uint32_t(greeting.size()), false});
    }
  };
  const uint64_t asked = std::max(from - answersAfter, endpoint.since);
  visitAnswers(unit, port, asked, span.to - answersAfter, [&](const SentFrame& frame) {
    announceUntil(frame.at);
    visit(frame);
  });
  announceUntil(span.to);
}

// ---- Registers ----

void tunnelBoot(Unit& unit) { unit.tunnel = {}; }

void tunnelRefresh(Unit& unit, uint16_t address, uint32_t length) {
  for (int port = 0; port < 2; port++) {
    const uint32_t counters = cutRegisters[port] + countersAt;
    if (touches(address, length, counters, blockSize - countersAt)) countCuts(unit, port);
  }
}

void tunnelWritten(Unit& unit, const RegisterWrite& write) {
  const bool flushed = write.rose(ringControl, ringHeld);
  for (int port = 0; port < 2; port++) {
    const bool rewritten = write.touches(cutRegisters[port], countersAt);
    if (flushed || rewritten) clearCutCounters(unit, port);
  }
}

// ---- Exports ----

int32_t KelvaneAPISetTunnelCut(uintptr_t handle, uint32_t port, const KelvaneApiTunnelCut* cut) {
  return withUnit({handle, Call::SetTunnelCut, port}, [&](Unit& unit) -> int32_t {
    if (port > 1 || !cut || !isWritable(*cut)) return Failed;
    // What passed the port so far passed the old cut.
    countArrivals(unit, int(port), now());
    uint8_t* block = cutOf(unit, int(port));
    std::memset(block, 0, countersAt);
    block[0] = uint8_t((cut->enabled ? CutMatching : 0) | (cut->dropOthers ? DropOthers : 0) |
                       (cut->innerIsIp ? MakeHeader : 0) | (cut->keepArp ? KeepArp : 0));
    block[1] = uint8_t(cut->offset);
    for (uint32_t i = 0; i < cut->ruleCount; i++) {
      block[2 + i * 2] = uint8_t(ruleUsed | cut->ruleOffset[i]);
      block[3 + i * 2] = uint8_t(cut->ruleValue[i]);
    }
    std::memcpy(block + headerAt, cut->header, headerSize);
    clearCutCounters(unit, int(port));
    return Success;
  });
}

int32_t KelvaneAPIGetTunnelCut(uintptr_t handle, uint32_t port, KelvaneApiTunnelCut* out) {
  return withUnit({handle, Call::GetTunnelCut, port}, [&](Unit& unit) -> int32_t {
    if (port > 1 || !out) return Failed;
    countCuts(unit, int(port));
    const uint8_t* block = cutOf(unit, int(port));
    KelvaneApiTunnelCut cut = {};
    cut.enabled = (block[0] & CutMatching) != 0;
    cut.dropOthers = (block[0] & DropOthers) != 0;
    cut.innerIsIp = (block[0] & MakeHeader) != 0;
    cut.keepArp = (block[0] & KeepArp) != 0;
    cut.offset = block[1];
    for (uint32_t i = 0; i < cutRules; i++) {
      const uint8_t* rule = block + 2 + i * 2;
      if (!(rule[0] & ruleUsed)) continue;
      cut.ruleOffset[cut.ruleCount] = rule[0] & ~ruleUsed;
      cut.ruleValue[cut.ruleCount++] = rule[1];
    }
    std::memcpy(cut.header, block + headerAt, headerSize);
    cut.cut = loadAs<uint16_t>(block + countersAt);
    cut.dropped = loadAs<uint16_t>(block + countersAt + 2);
    cut.misses = loadAs<uint16_t>(block + countersAt + 4);
    *out = cut;
    return Success;
  });
}

int32_t KelvaneAPISetTunnelEndpoint(uintptr_t handle, uint32_t port, int32_t enabled,
                                    const uint8_t* ip, uint16_t vlan) {
  return withUnit({handle, Call::SetTunnelEndpoint, port, enabled}, [&](Unit& unit) -> int32_t {
    if (port > 1 || !ip || vlan > 4094) return Failed;
    // The far port counts what the endpoint sent before it changes.
    settleLinks();
    TunnelEndpoint& endpoint = unit.tunnel.endpoint[port];
    const bool hasAddress = ip[0] || ip[1] || ip[2] || ip[3];
    endpoint = {};
    endpoint.enabled = enabled && hasAddress;
    std::memcpy(endpoint.ip, ip, 4);
    endpoint.vlan = vlan;
    endpoint.since = endpoint.countedTo = now();
    return Success;
  });
}

int32_t KelvaneAPIGetTunnelEndpoint(uintptr_t handle, uint32_t port,
                                    KelvaneApiTunnelEndpoint* out) {
  return withUnit({handle, Call::GetTunnelEndpoint, port}, [&](Unit& unit) -> int32_t {
    if (port > 1 || !out) return Failed;
    countAnswers(unit, int(port));
    const TunnelEndpoint& endpoint = unit.tunnel.endpoint[port];
    KelvaneApiTunnelEndpoint shown = {};
    shown.enabled = endpoint.enabled;
    std::memcpy(shown.ip, endpoint.ip, 4);
    shown.vlan = endpoint.vlan;
    if (endpoint.enabled) {
      shown.announcements = uint16_t((now() - endpoint.since) / announceEvery + 1);
    }
    shown.requests = endpoint.requests;
    shown.replies = endpoint.replies;
    shown.echoes = endpoint.echoes;
    *out = shown;
    return Success;
  });
}
