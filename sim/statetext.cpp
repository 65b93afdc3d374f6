#include "statetext.h"

#include "state.h"

std::string quoted(const char* text) {
  std::string out = "\"";
  for (; *text; text++) {
    const uint8_t c = uint8_t(*text);
    if (c == '"' || c == '\\') {
      out += {'\\', char(c)};
    } else if (c < 0x20) {
      out += format("\\u%04x", c);
    } else {
      out += char(c);
    }
  }
  return out + "\"";
}

namespace {

std::string json(bool value) { return value ? "true" : "false"; }
std::string json(double value) { return value - value == 0 ? format("%.9g", value) : "null"; }
std::string json(float value) { return json(double(value)); }
template <class T> std::enable_if_t<std::is_integral_v<T>, std::string> json(T value) {
  return std::to_string(value);
}
template <size_t N> std::string json(const char (&text)[N]) { return quoted(text); }
template <class T> std::enable_if_t<std::is_class_v<T>, std::string> json(const T& record);
template <class T, size_t N> std::string json(const T (&values)[N]) {
  std::string out = "[";
  for (const T& value : values) out += (out.size() > 1 ? "," : "") + json(value);
  return out + "]";
}
template <class T> std::enable_if_t<std::is_class_v<T>, std::string> json(const T& record) {
  std::string out = "{";
  Fields<T>::each(record, [&](const char* name, const auto& value) {
    out += (out.size() > 1 ? ",\"" : "\"") + std::string(name) + "\":" + json(value);
  });
  return out + "}";
}

class Object {
 public:
  void add(const char* name, const std::string& value) {
    text_ += (text_.size() > 1 ? ",\"" : "\"") + std::string(name) + "\":" + value;
  }
  // What a call of the library answers, left out where it refuses.
  template <class Record, class Read> void ask(const char* name, Read&& read) {
    Record record = {};
    if (read(&record) == Success) add(name, json(record));
  }
  std::string text() const { return text_ + "}"; }

 private:
  std::string text_ = "{";
};

}  // namespace

std::string describe(uintptr_t handle) {
  Object state;
  state.ask<KelvaneApiVersions>("versions",
                                [&](auto* out) { return KelvaneAPIGetVersions(handle, out); });
  state.ask<KelvaneAPIDeviceFeatures>(
      "live", [&](auto* out) { return KelvaneAPIGetDeviceFeatures(handle, out); });
  state.ask<KelvaneAPIDeviceFeatures>(
      "saved", [&](auto* out) { return KelvaneAPIGetSavedDeviceFeatures(handle, out); });
  state.ask<uint64_t>("typeMask", [&](auto* out) {
    return KelvaneAPIGetPacketsTypeFilterMask(handle, out);
  });
  state.ask<uint64_t>("savedTypeMask", [&](auto* out) {
    return KelvaneAPIGetSavedPacketsTypeFilterMask(handle, out);
  });
  state.ask<KelvaneApiDpiFilter>(
      "pattern", [&](auto* out) { return KelvaneAPIGetDpiFilter(handle, out); });
  state.ask<KelvaneApiDpiFilter>(
      "savedPattern", [&](auto* out) { return KelvaneAPIGetSavedDpiFilter(handle, out); });
  state.ask<KelvaneAPIDevicePortsSpeed>(
      "portsSpeed", [&](auto* out) { return KelvaneAPIGetDevicePortsSpeed(handle, out); });
  state.ask<KelvaneApiLinkStatus>(
      "link", [&](auto* out) { return KelvaneAPIGetLinkStatus(handle, out); });
  state.ask<KelvaneApiPowerMonitor>(
      "power", [&](auto* out) { return KelvaneAPIPowerMonitorGet(handle, out); });
  state.ask<KelvaneAPITimingStatus>(
      "timing", [&](auto* out) { return KelvaneAPIGetTimingStatus(handle, out); });
  state.ask<KelvaneAPIDiskDumpStatus>(
      "diskDump", [&](auto* out) { return KelvaneAPIDiskDumpGetStatus(handle, out); });
  state.ask<KelvaneApiCaptureState>(
      "capture", [&](auto* out) { return KelvaneAPIGetCaptureState(handle, out); });
  KelvaneApiStatistics statistics = {};
  if (KelvaneAPIGetStatistics(handle, &statistics) == Success) {
    if (statistics.version == 2) {
      state.add("statistics", json(statistics));
    } else {
      KelvaneApiStatisticsV1View view;
      std::memcpy(&view, &statistics, sizeof view);
      state.add("statistics", json(view));
    }
  }
  return state.text();
}
