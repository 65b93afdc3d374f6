#include "filters.h"

#include <algorithm>

#include "state.h"

namespace {

// ---- What a frame is ----

// The bits of the type mask.
enum Class : uint8_t {
  Valid = 0, Ipv4 = 1, Ipv6 = 2, Arp = 3, Broadcast = 4, Multicast = 5, Unicast = 6, Tcp = 7,
  Udp = 8, Icmp = 9, Igmp = 10, Https = 11, Http = 12, Ftp = 13, Dns = 14, Dhcp = 17, Ssh = 18,
  Sip = 19, Smb = 20, Fin = 21, Syn = 22, Rst = 23, Psh = 24, Ack = 25, ZeroWindow = 29, Quic = 30,
  Vlan = 31, Ntp = 32, Snmp = 33, Mdns = 34, Dhcpv6 = 35, Rdp = 36, Syslog = 37, Vxlan = 38,
  Ldap = 39, Kerberos = 40, Tftp = 41, Telnet = 42, Ptp = 43, Netflow = 44, Ike = 45, L2Other = 61,
  L4Other = 63,
};
constexpr uint64_t bit(Class one) { return uint64_t(1) << one; }
constexpr Class firstPortClass = Ntp;  // these came with a later bitstream
constexpr Class lastPortClass = Ike;

enum Protocol : uint8_t {
  HopByHop = 0, ProtocolIcmp = 1, ProtocolIgmp = 2, ProtocolTcp = 6, ProtocolUdp = 17,
  Routing = 43, Fragment = 44, ProtocolIcmpv6 = 58, Destination = 60,
};

struct Service {
  uint16_t port;
  uint8_t protocol;  // 0: TCP and UDP
  Class kind;
};
constexpr Service services[] = {
    {443, ProtocolTcp, Https},  {80, ProtocolTcp, Http},     {20, ProtocolTcp, Ftp},
    {21, ProtocolTcp, Ftp},     {53, 0, Dns},                {67, ProtocolUdp, Dhcp},
    {68, ProtocolUdp, Dhcp},    {22, ProtocolTcp, Ssh},      {5060, 0, Sip},
    {5061, 0, Sip},             {445, ProtocolTcp, Smb},     {139, ProtocolTcp, Smb},
    {443, ProtocolUdp, Quic},   {123, ProtocolUdp, Ntp},     {161, ProtocolUdp, Snmp},
    {162, ProtocolUdp, Snmp},   {5353, ProtocolUdp, Mdns},   {546, ProtocolUdp, Dhcpv6},
    {547, ProtocolUdp, Dhcpv6}, {3389, 0, Rdp},              {514, ProtocolUdp, Syslog},
    {4789, ProtocolUdp, Vxlan}, {389, 0, Ldap},              {88, 0, Kerberos},
    {69, ProtocolUdp, Tftp},    {23, ProtocolTcp, Telnet},   {319, ProtocolUdp, Ptp},
    {320, ProtocolUdp, Ptp},    {2055, ProtocolUdp, Netflow}, {500, ProtocolUdp, Ike},
    {4500, ProtocolUdp, Ike},   {636, ProtocolTcp, Ldap},    {4739, ProtocolUdp, Netflow},
    {6514, ProtocolTcp, Syslog},
};

uint16_t word(const uint8_t* bytes) { return uint16_t(bytes[0] << 8 | bytes[1]); }

// Where the parser found what the filters look at; null pointers for what the frame lacks.
struct Parsed {
  const uint8_t* frame;
  const uint8_t* end;
  int32_t vlan = -1;
  uint16_t etherType = 0;
  const uint8_t* addresses = nullptr;  // the source, then the destination
  uint32_t addressLength = 0;
  int32_t protocol = -1;
  const uint8_t* transport = nullptr;
  const uint8_t* ports = nullptr;  // the source, then the destination
};

void parseTransport(Parsed& parsed, uint8_t protocol, const uint8_t* at, bool firstFragment) {
  parsed.protocol = protocol;
  if (!firstFragment || at > parsed.end) return;
  parsed.transport = at;
  const bool hasPorts = protocol == ProtocolTcp || protocol == ProtocolUdp;
  if (hasPorts && parsed.end - at >= 4) parsed.ports = at;
}

void parseIpv6(Parsed& parsed, const uint8_t* header) {
  uint8_t next = header[6];
  const uint8_t* at = header + 40;
  bool firstFragment = true;
  const auto extends = [&] {
    return next == HopByHop || next == Routing || next == Fragment || next == Destination;
  };
  while (extends() && parsed.end - at >= 8) {
    if (next == Fragment) firstFragment = (word(at + 2) & 0xFFF8) == 0;
    const uint32_t length = next == Fragment ? 8 : (at[1] + 1) * 8;
    next = at[0];
    at = length <= uint32_t(parsed.end - at) ? at + length : parsed.end;
  }
  parseTransport(parsed, next, at, firstFragment);
}

Parsed parse(const uint8_t* frame, uint32_t length) {
  Parsed parsed;
  parsed.frame = frame;
  parsed.end = frame + length;
  if (length < 14) return parsed;
  const uint8_t* at = frame + 12;
  while ((word(at) == 0x8100 || word(at) == 0x88A8) && parsed.end - at >= 6) {
    if (parsed.vlan < 0) parsed.vlan = word(at + 2) & 0x0FFF;
    at += 4;
  }
  parsed.etherType = word(at);
  at += 2;
  const size_t rest = size_t(parsed.end - at);
  if (parsed.etherType == 0x0800 && rest >= 20 && at[0] >> 4 == 4) {
    parsed.addresses = at + 12;
    parsed.addressLength = 4;
    parseTransport(parsed, at[9], at + (at[0] & 0x0F) * 4, (word(at + 6) & 0x1FFF) == 0);
  } else if (parsed.etherType == 0x86DD && rest >= 40) {
    parsed.addresses = at + 8;
    parsed.addressLength = 16;
    parseIpv6(parsed, at);
  }
  return parsed;
}

uint64_t tcpClasses(const Parsed& parsed) {
  if (!parsed.transport || parsed.end - parsed.transport < 20) return 0;
  const uint8_t flags = parsed.transport[13];
  // FIN, SYN, RST, PSH and ACK lie in the same order in both.
  return uint64_t(flags & 0x1F) << Fin | (word(parsed.transport + 14) ? 0 : bit(ZeroWindow));
}

uint64_t serviceClasses(const Unit& unit, const Parsed& parsed) {
  if (!parsed.ports) return 0;
  const uint16_t source = word(parsed.ports);
  const uint16_t destination = word(parsed.ports + 2);
  uint64_t classes = 0;
  for (const Service& service : services) {
    if (service.port != source && service.port != destination) continue;
    if (!service.protocol || service.protocol == parsed.protocol) classes |= bit(service.kind);
  }
  if (has(unit, Feature::PortClasses)) return classes;
  constexpr uint64_t later = (bit(lastPortClass) << 1) - bit(firstPortClass);
  return classes & ~later;
}

uint64_t classesOf(const Unit& unit, const Parsed& parsed) {
  uint64_t classes = bit(Valid);
  constexpr uint8_t everybody[6] = {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
  if (parsed.end - parsed.frame < 14) return classes;
  classes |= !std::memcmp(parsed.frame, everybody, 6) ? bit(Broadcast)
             : parsed.frame[0] & 1                    ? bit(Multicast)
                                                      : bit(Unicast);
  if (parsed.vlan >= 0) classes |= bit(Vlan);
  switch (parsed.etherType) {
    case 0x0800: classes |= bit(Ipv4); break;
    case 0x86DD: classes |= bit(Ipv6); break;
    case 0x0806: return classes | bit(Arp);
    default: return classes | bit(L2Other);
  }
  switch (parsed.protocol) {
    case ProtocolTcp: return classes | bit(Tcp) | tcpClasses(parsed) | serviceClasses(unit, parsed);
    case ProtocolUdp: return classes | bit(Udp) | serviceClasses(unit, parsed);
    case ProtocolIcmp:
    case ProtocolIcmpv6: return classes | bit(Icmp);
    case ProtocolIgmp: return classes | bit(Igmp);
    default: return classes | bit(L4Other);
  }
}

// ---- The field record ----

// The record holds every number least significant byte first.
enum : uint8_t {
  MacAt = 0, IpAt = 12, PortAt = 44, CompareAt = 48, ModeAt = 54, VlanAt = 56, VlanMaskAt = 58,
  FlagsAt = 60,
};
enum : uint32_t { FlagIpv6 = 0x01, FlagDestinationMac = 0x02 };  // the others follow in pairs

class FieldMatch {
 public:
  FieldMatch(const uint8_t* record, const Parsed& parsed)
      : record_(record), parsed_(parsed), flags_(loadAs<uint32_t>(record + FlagsAt)) {}

  bool matches() const {
    const uint16_t vlanMask = loadAs<uint16_t>(record_ + VlanMaskAt);
    if (vlanMask && parsed_.vlan != loadAs<uint16_t>(record_ + VlanAt)) return false;
    const uint32_t kind = flags_ & FlagIpv6 ? 16 : 4;
    const uint8_t* ips = parsed_.addressLength == kind ? parsed_.addresses : nullptr;
    const uint8_t* macs = parsed_.end - parsed_.frame >= 12 ? parsed_.frame : nullptr;
    return pair(0, MacAt, 6, macs ? macs + 6 : nullptr, macs, 6) &&
           pair(1, IpAt, 16, ips, ips ? ips + kind : nullptr, kind) &&
           pair(2, PortAt, 2, parsed_.ports, parsed_.ports ? parsed_.ports + 2 : nullptr, 2);
  }

 private:
  // One address or port: `field` bytes in the record, `length` of them on the wire.
  bool one(uint32_t at, const uint8_t* wire, uint32_t length) const {
    if (!wire) return false;
    for (uint32_t index = 0; index < length; ++index) {
      const uint32_t place = at + index;
      const bool compared = record_[CompareAt + place / 8] >> (place % 8) & 1;
      // The groups of an IPv6 address keep their order.
      const uint32_t there = length == 16 ? index ^ 1 : length - 1 - index;
      if (compared && record_[place] != wire[there]) return false;
    }
    return true;
  }

  // The destination lies first in the record, the source behind it.
  bool pair(uint32_t number, uint32_t at, uint32_t field, const uint8_t* source,
            const uint8_t* destination, uint32_t length) const {
    const bool wantsDestination = flags_ & FlagDestinationMac << (2 * number);
    const bool wantsSource = flags_ & FlagDestinationMac << (2 * number + 1);
    const bool destinationFits = wantsDestination && one(at, destination, length);
    const bool sourceFits = wantsSource && one(at + field, source, length);
    const bool either = loadAs<uint16_t>(record_ + ModeAt) >> number & 1;
    if (either && (wantsDestination || wantsSource)) return destinationFits || sourceFits;
    return destinationFits == wantsDestination && sourceFits == wantsSource;
  }

  const uint8_t* record_;
  const Parsed& parsed_;
  uint32_t flags_;
};

// ---- The pattern ----

bool holdsPattern(const KelvaneApiDpiFilter& filter, const uint8_t* frame, uint32_t length) {
  if (!filter.Mask) return true;
  uint32_t places[32];
  uint32_t count = 0;
  for (uint32_t place = 0; place < 32; ++place) {
    if (filter.Mask >> place & 1) places[count++] = place;
  }
  const uint32_t span = places[count - 1] + 1;
  for (uint32_t at = 0; at + span <= length; ++at) {
    if (std::all_of(places, places + count, [&](uint32_t place) {
          return frame[at + place] == filter.Data[place];
        })) {
      return true;
    }
  }
  return false;
}

FilterSet openFilters() {
  FilterSet filters = {};
  filters.types = ~uint64_t(0);
  return filters;
}

}  // namespace

uint64_t frameClasses(const Unit& unit, const uint8_t* frame, uint32_t length) {
  return classesOf(unit, parse(frame, length));
}

bool passesFilters(const Unit& unit, const uint8_t* frame, uint32_t length, bool fcsGood) {
  const FilterSet& filters = unit.filters.live;
  // A broken frame belongs to no class: the type mask leaves it alone.
  if (!fcsGood && unit.features.live.TransmitCrcErrors != Enabled) return false;
  const Parsed parsed = parse(frame, length);
  if (fcsGood && classesOf(unit, parsed) & ~filters.types) return false;
  if (filters.fieldsEnabled && !FieldMatch(filters.fields, parsed).matches()) return false;
  return filters.pattern.Enabled != Enabled || holdsPattern(filters.pattern, frame, length);
}

// ---- The subject ----

void filtersReset(Unit& unit) { unit.filters.live = unit.filters.saved = openFilters(); }

void filtersBoot(Unit& unit) {
  if (settingsErased(unit)) unit.filters.saved = openFilters();
  unit.filters.live = unit.filters.saved;
}

// ---- Exports ----

namespace {

int32_t readMask(uintptr_t handle, Call call, uint64_t* mask, FilterSet FiltersState::*copy) {
  return withUnitQuietly({handle, call}, [&](Unit& unit) -> int32_t {
    if (!mask) return Failed;
    *mask = (unit.filters.*copy).types;
    return Success;
  });
}

int32_t readFields(uintptr_t handle, Call call, uint8_t* record, uint32_t length, int32_t* enabled,
                   FilterSet FiltersState::*copy) {
  return withUnitQuietly({handle, call}, [&](Unit& unit) -> int32_t {
    if (!record || !enabled || length != fieldRecordLength) return Failed;
    const FilterSet& filters = unit.filters.*copy;
    std::memcpy(record, filters.fields, fieldRecordLength);
    *enabled = filters.fieldsEnabled;
    return Success;
  });
}

int32_t readPattern(uintptr_t handle, Call call, KelvaneApiDpiFilter* out,
                    FilterSet FiltersState::*copy) {
  return withUnitQuietly({handle, call}, [&](Unit& unit) -> int32_t {
    if (!out) return Failed;
    *out = (unit.filters.*copy).pattern;
    return Success;
  });
}

// Runs `save` on the saved copies and writes them down.
template <class Save> int32_t saveFilter(uintptr_t handle, Call call, Save&& save) {
  return withUnit({handle, call}, [&](Unit& unit) -> int32_t {
    save(unit.filters.saved, unit.filters.live);
    keepSettings(unit);
    return Success;
  });
}

}  // namespace

int32_t KelvaneAPIGetPacketsTypeFilterMask(uintptr_t handle, uint64_t* mask) {
  return readMask(handle, Call::GetPacketsTypeFilterMask, mask, &FiltersState::live);
}

int32_t KelvaneAPIGetSavedPacketsTypeFilterMask(uintptr_t handle, uint64_t* mask) {
  return readMask(handle, Call::GetSavedPacketsTypeFilterMask, mask, &FiltersState::saved);
}

int32_t KelvaneAPISetPacketsTypeFilterMask(uintptr_t handle, uint64_t mask) {
  return withUnit({handle, Call::SetPacketsTypeFilterMask, mask}, [&](Unit& unit) -> int32_t {
    unit.filters.live.types = mask;
    return Success;
  });
}

int32_t KelvaneAPISavePacketsTypeFilter(uintptr_t handle) {
  return saveFilter(handle, Call::SavePacketsTypeFilter,
                    [](FilterSet& saved, const FilterSet& live) { saved.types = live.types; });
}

int32_t KelvaneAPIGetPacketFilterRecord(uintptr_t handle, uint8_t* record, uint32_t length,
                                        int32_t* enabled) {
  return readFields(handle, Call::GetPacketFilterRecord, record, length, enabled,
                    &FiltersState::live);
}

int32_t KelvaneAPIGetSavedPacketFilterRecord(uintptr_t handle, uint8_t* record, uint32_t length,
                                             int32_t* enabled) {
  return readFields(handle, Call::GetSavedPacketFilterRecord, record, length, enabled,
                    &FiltersState::saved);
}

int32_t KelvaneAPISetPacketFilterRecord(uintptr_t handle, const uint8_t* record, uint32_t length,
                                        int32_t enabled) {
  return withUnit({handle, Call::SetPacketFilterRecord, length, enabled},
                  [&](Unit& unit) -> int32_t {
    if (!record || length != fieldRecordLength) return Failed;
    FilterSet& filters = unit.filters.live;
    std::memcpy(filters.fields, record, fieldRecordLength);
    // The hardware has twelve bits for a VLAN id and for its mask.
    filters.fields[VlanAt + 1] &= 0x0F;
    filters.fields[VlanMaskAt + 1] &= 0x0F;
    filters.fieldsEnabled = enabled != 0;
    return Success;
  });
}

int32_t KelvaneAPISavePacketFilter(uintptr_t handle) {
  return saveFilter(handle, Call::SavePacketFilter, [](FilterSet& saved, const FilterSet& live) {
    std::memcpy(saved.fields, live.fields, fieldRecordLength);
    saved.fieldsEnabled = live.fieldsEnabled;
  });
}

int32_t KelvaneAPIGetDpiFilter(uintptr_t handle, KelvaneApiDpiFilter* out) {
  return readPattern(handle, Call::GetDpiFilter, out, &FiltersState::live);
}

int32_t KelvaneAPIGetSavedDpiFilter(uintptr_t handle, KelvaneApiDpiFilter* out) {
  return readPattern(handle, Call::GetSavedDpiFilter, out, &FiltersState::saved);
}

int32_t KelvaneAPISetDpiFilter(uintptr_t handle, KelvaneApiDpiFilter filter) {
  return withUnit({handle, Call::SetDpiFilter, filter.Enabled, filter.Mask},
                  [&](Unit& unit) -> int32_t {
    unit.filters.live.pattern = filter;
    return Success;
  });
}

int32_t KelvaneAPISaveDpiFilter(uintptr_t handle) {
  return saveFilter(handle, Call::SaveDpiFilter, [](FilterSet& saved, const FilterSet& live) {
    saved.pattern = live.pattern;
  });
}
