// The GNSS receiver of the timing board: what it sees and the text it sends every second.
#include <algorithm>
#include <iterator>

#include "state.h"

namespace {

struct Satellite {
  uint8_t number;
  bool used;
};
struct System {
  const char* talker;
  int identifier;  // of the GSA sentence
  const Satellite* satellites;
  size_t count;
};

constexpr Satellite gps[] = {{2, false}, {5, true},   {7, true},  {9, true},
                             {13, true}, {16, true},  {20, false}, {23, true},
                             {26, false}, {30, true}, {33, false}};
constexpr Satellite glonass[] = {{65, true}, {66, false}, {72, true}, {74, true},
                                 {75, false}, {81, true}, {82, false}};
constexpr Satellite galileo[] = {{1, false}, {4, true},  {11, true},
                                 {19, true}, {24, false}, {31, false}};
constexpr System systems[] = {
    {"GP", 1, gps, std::size(gps)},
    {"GL", 2, glonass, std::size(glonass)},
    {"GA", 3, galileo, std::size(galileo)},
};
constexpr uint8_t firstSbas = 33;
constexpr size_t searchedSatellites = 9;

constexpr const char* fixedText =
    "$GNGNS,083015.00,4807.038,N,01131.000,E,AAN,05,0.9,545.4,46.9,,*1C\r\n"
    "$GNGSA,A,3,05,07,13,,,,,,,,,,1.6,0.9,1.3,1*3D\r\n"
    "$GNGSA,A,3,65,72,,,,,,,,,,,1.6,0.9,1.3,2*38\r\n"
    "$GPGSV,2,1,05,05,62,120,44,07,35,210,38,13,18,300,31,20,05,040,,1*60\r\n"
    "$GPGSV,2,2,05,33,30,180,40,1*5F\r\n"
    "$GLGSV,1,1,02,65,50,090,41,72,22,270,29,1*7B\r\n"
    "$GPZDA,083015.00,17,03,2025,00,00*69\r\n"
    "$PERDCRX,TPS2,1,2,0,0,0,0,0,15,-3.2*1A\r\n"
    "$PERDCRY,TPS3,1,0.8,2.0,1800,3600,0,1,0*05\r\n"
    "$PERDSYS,VERSION,SIM,1.0*54\r\n";

struct Civil {
  int year, month, day, hour, minute, second;
};

Civil civilOf(uint64_t seconds) {
  // Years that begin in March put the leap day at their end.
  const uint64_t days = seconds / 86400 + 719468;
  const uint64_t era = days / 146097;
  const uint64_t dayOfEra = days % 146097;
  const uint64_t leapless = dayOfEra - dayOfEra / 1460 + dayOfEra / 36524 - dayOfEra / 146096;
  const uint64_t yearOfEra = leapless / 365;
  const uint64_t dayOfYear = dayOfEra - (365 * yearOfEra + yearOfEra / 4 - yearOfEra / 100);
  const uint64_t month = (5 * dayOfYear + 2) / 153;
  Civil civil;
  civil.day = int(dayOfYear - (153 * month + 2) / 5 + 1);
  civil.month = int(month < 10 ? month + 3 : month - 9);
  civil.year = int(yearOfEra + era * 400 + (civil.month <= 2));
  civil.hour = int(seconds / 3600 % 24);
  civil.minute = int(seconds / 60 % 60);
  civil.second = int(seconds % 60);
  return civil;
}

// The receiver's own idea of the time: without a fix it counts from the first GPS week.
Civil receiverTime(Scene scene, uint64_t seconds) {
  constexpr uint64_t gpsEpoch = 315'964'800;
  if (scene == Scene::Fixed) return {2025, 3, 17, 8, 30, 15};
  return civilOf(scene == Scene::Live ? seconds : gpsEpoch + seconds % 86400);
}

class Text {
 public:
  void sentence(const std::string& body) {
    uint8_t sum = 0;
    for (const char sign : body) sum ^= uint8_t(sign);
    if (broken_) sum ^= 0x5A;
    broken_ = false;
    text_ += "$" + body + format("*%02X\r\n", sum);
  }
  // The next sentence gets a wrong checksum.
  void breakNext() { broken_ = true; }
  std::string take() { return std::move(text_); }

 private:
  std::string text_;
  bool broken_ = false;
};

void putView(Text& text, const System& system, size_t inView, uint64_t seconds, int missing) {
  std::string groups[16];
  size_t count = 0;
  for (size_t index = 0; index < inView; ++index) {
    const int number = system.satellites[index].number;
    if (number == missing) continue;
    const int wander = int((seconds + uint64_t(number)) % 5) - 2;
    groups[count++] = format(",%02d,%02d,%03d,%02d", number, 10 + 37 * number % 75,
                             83 * number % 360, 30 + 7 * number % 18 + wander);
  }
  const size_t sentences = std::max<size_t>(1, (count + 3) / 4);
  for (size_t index = 0; index < sentences; ++index) {
    std::string body = format("%sGSV,%zu,%zu,%02zu", system.talker, sentences, index + 1, count);
    for (size_t at = 4 * index; at < std::min(count, 4 * index + 4); ++at) body += groups[at];
    text.sentence(body + ",1");
  }
}

void putUsed(Text& text, const System& system, bool fixed) {
  std::string body = format("GNGSA,A,%d", fixed ? 3 : 1);
  int fields = 12;
  for (size_t index = 0; fixed && index < system.count; ++index) {
    if (!system.satellites[index].used) continue;
    body += format(",%02d", system.satellites[index].number);
    --fields;
  }
  body.append(size_t(fields), ',');
  text.sentence(body + (fixed ? ",1.3,0.7,1.1," : ",,,,") + std::to_string(system.identifier));
}

std::string secondOf(Scene scene, uint64_t seconds) {
  if (scene == Scene::Fixed) return fixedText;
  constexpr uint64_t troubleEvery = 30;
  const bool fixed = scene == Scene::Live;
  const bool trouble = fixed && seconds % troubleEvery == 0;
  const Civil time = receiverTime(scene, seconds);
  const std::string clock = format("%02d%02d%02d.00", time.hour, time.minute, time.second);
  Text text;
  text.sentence("GNGNS," + clock +
                (fixed ? ",4807.038,N,01131.000,E,AAA,14,0.7,545.4,46.9,," : ",,,,,NNN,00,,,,,"));
  for (const System& system : systems) putUsed(text, system, fixed);
  if (trouble) text.breakNext();
  for (const System& system : systems) {
    const bool searched = scene == Scene::Search && system.satellites == gps;
    const size_t inView = fixed ? system.count : searched ? searchedSatellites : 0;
    putView(text, system, inView, seconds, trouble ? glonass[1].number : 0);
  }
  text.sentence(format("GPZDA,%s,%02d,%02d,%04d,00,00", clock.c_str(), time.day, time.month,
                       time.year));
  if (fixed) {
    const int sawtooth = int(seconds * 7 % 100) - 50;
    text.sentence(format("PERDCRX,TPS2,1,2,0,0,0,0,0,15,%.1f", sawtooth / 10.0));
    text.sentence("PERDCRY,TPS3,3,0.8,2.0,3600,3600,0,1,0");
  } else {
    text.sentence("PERDCRX,TPS2,0,2,0,0,0,0,0,9999,0.0");
    text.sentence("PERDCRY,TPS3,1,0.0,2.0,0,3600,2,0,0");
  }
  text.sentence("PERDSYS,VERSION,SIM,1.0");
  return text.take();
}

void append(TimingState& timing, std::string_view text) {
  if (text.size() > receiverRoom) text.remove_prefix(text.size() - receiverRoom);
  const size_t kept = std::min<size_t>(timing.textLength, receiverRoom - text.size());
  std::memmove(timing.text, timing.text + timing.textLength - kept, kept);
  std::memcpy(timing.text + kept, text.data(), text.size());
  timing.textLength = uint32_t(kept + text.size());
}

// What the receiver has sent since somebody last looked, as far as the queue can hold it.
void catchUp(TimingState& timing) {
  constexpr uint64_t longest = 16;
  const uint64_t last = now() / second;
  uint64_t next = std::max(timing.textTo + 1, last - longest);
  for (; next <= last; ++next) append(timing, secondOf(timing.scene, next));
  timing.textTo = last;
}

}  // namespace

bool receiverHasPps(const Unit& unit) {
  return unit.timing.scene == Scene::Live || unit.timing.scene == Scene::Fixed;
}

void describeReceiver(Unit& unit, KelvaneAPITimingStatus& out) {
  const TimingState& timing = unit.timing;
  const uint64_t moment = now();
  const Civil time = receiverTime(timing.scene, moment / second);
  out.CurrentGPSTime = {time.hour, time.minute, time.second, time.year, time.month, time.day};
  out.Fix = receiverHasPps(unit) ? Fix3D : NoFix;
  out.Precision = 15;
  if (timing.scene == Scene::Fixed) {
    out.UsedSats = 5;
    out.GPSSats = 4;
    out.GPSUsedSats = 3;
    out.GLONASSSats = out.GLONASSUsedSats = 2;
    out.Deviation = 3;
  } else if (timing.scene == Scene::Search) {
    out.GPSSats = searchedSatellites;
  } else if (timing.scene == Scene::Live) {
    int32_t* const seen[] = {&out.GPSSats, &out.GLONASSSats, &out.GalileoSats};
    int32_t* const used[] = {&out.GPSUsedSats, &out.GLONASSUsedSats, &out.GalileoUsedSats};
    for (size_t index = 0; index < std::size(systems); ++index) {
      const System& system = systems[index];
      for (size_t each = 0; each < system.count; ++each) {
        const Satellite& satellite = system.satellites[each];
        // The satellites that only send corrections count as none of GPS's own.
        const bool corrects = index == 0 && satellite.number >= firstSbas;
        *seen[index] += !corrects;
        *used[index] += satellite.used;
      }
      out.UsedSats += *used[index];
    }
    // Wanders to and fro within 8 ns.
    const int64_t place = int64_t(moment / (100 * millisecond) % 640) - 320;
    out.Deviation = double(place < 0 ? -place : place) / 20 - 8;
  }
}

void queueReceiverText(Unit& unit, std::string_view text) {
  catchUp(unit.timing);
  append(unit.timing, text);
}

void readReceiverText(Unit& unit, uint8_t mode, uint8_t* data, uint32_t length) {
  constexpr uint32_t header = 4;
  TimingState& timing = unit.timing;
  std::memset(data, 0, length);
  if (length < header) return;
  if (mode == 1) {
    // Only the last full second, so that the first answer is never empty.
    timing.textLength = 0;
    timing.textTo = now() / second - 1;
  }
  catchUp(timing);
  const uint32_t taken = std::min({timing.textLength, length - header, uint32_t(252)});
  data[0] = uint8_t(taken);
  std::memcpy(data + header, timing.text, taken);
  timing.textLength -= taken;
  std::memmove(timing.text, timing.text + taken, timing.textLength);
}
