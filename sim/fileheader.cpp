#include "fileheader.h"

#include <cmath>

#include "capture.h"
#include "identity.h"
#include "pcapng.h"
#include "state.h"

namespace {

constexpr uint32_t snapLength = 262144;
constexpr uint32_t detectorLinkType = 147;  // for private use
constexpr uint32_t fcs = 4;

enum Option : uint16_t {
  Comment = 1,
  Hardware = 2, System = 3, Application = 4,
  Name = 2, Description = 3, Speed = 8, TimeResolution = 9, Filter = 11, FcsLength = 13,
};

// ---- What the unit's filters keep ----

constexpr struct {
  uint8_t bit;
  const char* name;
} typeNames[] = {
    {0, "valid"},    {1, "IPv4"},     {2, "IPv6"},      {3, "ARP"},       {4, "broadcast"},
    {5, "multicast"}, {6, "unicast"}, {7, "TCP"},       {8, "UDP"},       {9, "ICMP"},
    {10, "IGMP"},    {11, "HTTPS"},   {12, "HTTP"},     {13, "FTP"},      {14, "DNS"},
    {17, "DHCP"},    {18, "SSH"},     {19, "SIP"},      {20, "SMB"},      {21, "TCP FIN"},
    {22, "TCP SYN"}, {23, "TCP RST"}, {24, "TCP PSH"},  {25, "TCP ACK"},  {29, "TCP zero window"},
    {30, "QUIC"},    {31, "VLAN"},    {32, "NTP"},      {33, "SNMP"},     {34, "mDNS"},
    {35, "DHCPv6"},  {36, "RDP"},     {37, "syslog"},   {38, "VXLAN"},    {39, "LDAP"},
    {40, "Kerberos"}, {41, "TFTP"},   {42, "Telnet"},   {43, "PTP"},      {44, "NetFlow"},
    {45, "IKE"},     {61, "other layer 2"}, {63, "other layer 4"},
};

void list(std::string& text, const std::string& item) { text += (text.empty() ? "" : ", ") + item; }

std::string typeSentence(const FilterSet& filters) {
  std::string left;
  for (const auto& type : typeNames) {
    if (!(filters.types >> type.bit & 1)) list(left, type.name);
  }
  return left.empty() ? "" : "all packet types but " + left;
}

std::string addressText(const uint8_t* last, uint32_t length) {
  std::string text;
  for (uint32_t index = length; index-- > 0;) {
    const bool split = length == 16 ? index % 2 : true;
    const char* separator = text.empty() || !split ? "" : length == 4 ? "." : ":";
    text += separator + format(length == 4 ? "%u" : "%02x", last[index]);
  }
  return text;
}

std::string fieldSentence(const FilterSet& filters) {
  if (!filters.fieldsEnabled) return "";
  const uint8_t* record = filters.fields;
  const uint32_t flags = loadAs<uint32_t>(record + 60);
  const uint32_t ipLength = flags & 0x01 ? 16 : 4;
  const struct {
    uint32_t flag;
    const char* name;
    std::string value;
  } fields[] = {
      {0x02, "destination MAC ", addressText(record, 6)},
      {0x04, "source MAC ", addressText(record + 6, 6)},
      {0x08, "destination IP ", addressText(record + 12, ipLength)},
      {0x10, "source IP ", addressText(record + 28, ipLength)},
      {0x20, "destination port ", std::to_string(loadAs<uint16_t>(record + 44))},
      {0x40, "source port ", std::to_string(loadAs<uint16_t>(record + 46))},
      {0x80, "VLAN ", std::to_string(loadAs<uint16_t>(record + 56))},
  };
  std::string kept;
  for (const auto& field : fields) {
    if (flags & field.flag) list(kept, field.name + field.value);
  }
  return kept.empty() ? "" : "only " + kept;
}

std::string patternSentence(const FilterSet& filters) {
  const KelvaneApiDpiFilter& pattern = filters.pattern;
  if (pattern.Enabled != Enabled || !pattern.Mask) return "";
  std::string bytes;
  for (uint32_t index = 0; pattern.Mask >> index; ++index) {
    const bool compared = pattern.Mask >> index & 1;
    bytes += compared ? format("%02x", pattern.Data[index]) : "..";
    if (index == 31) break;
  }
  return "only with the bytes " + bytes;
}

std::string filterSentence(const FilterSet& filters) {
  std::string all;
  for (const std::string& part :
       {typeSentence(filters), fieldSentence(filters), patternSentence(filters)}) {
    if (!part.empty()) all += (all.empty() ? "" : "; ") + part;
  }
  return all;
}

// ---- Blocks ----

void writeInterface(std::vector<uint8_t>& out, uint32_t linkType, std::string_view name,
                    std::string_view description, uint64_t speed, std::string_view filter,
                    uint8_t fcsLength) {
  BlockWriter block(out, InterfaceDescription);
  block.u32(linkType);
  block.u32(snapLength);
  block.option(Name, name);
  block.option(Description, description);
  if (speed) block.numberOption(Speed, speed);
  block.numberOption(TimeResolution, uint8_t(9));
  if (!filter.empty()) block.option(Filter, std::string(1, '\0') + std::string(filter));
  if (fcsLength) block.numberOption(FcsLength, fcsLength);
  block.endOptions();
}

std::string speedText(uint64_t speed) {
  const uint64_t megabits = speed / 1'000'000;
  return megabits % 1000 ? format("%u Mb/s", unsigned(megabits))
                         : format("%u Gb/s", unsigned(megabits / 1000));
}

}  // namespace

std::string clockSentence(Unit& unit) {
  const KelvaneAPITimingStatus status = timingStatus(unit);
  if (status.TimingBoardState == BoardAbsent) {
    return "timestamps: free running (device counter, no PPS to discipline it)";
  }
  std::string text = status.TimestampSync == Yes
                         ? "timestamps: disciplined to the PPS"
                         : "timestamps: free running (not synchronised to a PPS)";
  text += status.GPSPPS == Yes ? ", GPS PPS present" : ", no GPS PPS";
  if (status.ExternalPPS == Yes) text += ", external PPS present";
  if (status.TimestampSync == Yes) text += format(", deviation from PPS %.1f ns", status.Deviation);
  return text;
}

uint32_t clockWord(Unit& unit, int32_t& deviation) {
  const KelvaneAPITimingStatus status = timingStatus(unit);
  const bool synced = status.TimestampSync == Yes;
  deviation = synced ? int32_t(std::lround(status.Deviation * 1000)) : 0;
  return (synced ? 0x11 : 0) | (status.GPSPPS == Yes ? 0x02 : 0) |
         (status.ExternalPPS == Yes ? 0x04 : 0) | (status.Fix != NoFix ? 0x08 : 0) | 0x40 |
         uint32_t(status.TimeSource & 0x0f) << 8;
}

void writeFileHeader(Unit& unit, const CaptureTexts& texts, uint32_t linkType, DetectorFaces faces,
                     std::vector<uint8_t>& out) {
  const auto textOr = [&](const char* given, const std::string& own) {
    return *given || (texts.given && !texts.automatic) ? std::string(given) : own;
  };
  const std::string model = modelText(unit.type);
  {
    BlockWriter block(out, SectionHeader);
    block.u32(0x1A2B3C4D);
    block.u16(1);
    block.u16(0);
    block.u64(UINT64_MAX);
    block.option(Hardware, textOr(texts.hardware, model));
    block.option(System, texts.os);
    block.option(Application, texts.application);
    block.option(Comment, texts.comment);
    block.option(Comment, textOr(texts.clock, clockSentence(unit)));
    block.endOptions();
  }

  const std::string filter = textOr(texts.filter, filterSentence(unit.filters.live));
  const bool keepsFcs = unit.features.live.KeepCRC32Field != Disabled;
  const uint32_t fcsLength = texts.fcsLength ? texts.fcsLength : keepsFcs ? fcs : 0;
  const uint32_t firstPort = interfaceOf(unit, 0);
  for (uint32_t face = 0; face < 4; ++face) {
    const uint32_t port = face - firstPort;
    if (port > 1) {
      writeInterface(out, linkType, "", "not used by this unit", 0, "", 0);
      continue;
    }
    const std::string name = port ? "port B" : "port A";
    const uint64_t speed = texts.speed[port] ? texts.speed[port] : linkSpeed(unit, int(port));
    const std::string own = model + " " + name + (speed ? ", " + speedText(speed) : "");
    writeInterface(out, linkType, name, textOr(texts.port[port], own), speed, filter,
                   uint8_t(fcsLength));
  }
  if (faces == DetectorFaces::Without) return;
  for (const char* description : {"not used by this unit", "not used by this unit",
                                  "microburst detector, pipe 1", "microburst detector, pipe 2"}) {
    writeInterface(out, detectorLinkType, "", description, 0, "", 0);
  }
}
