// A question about a device is a host request like any other; only the answers are special.
// Lists and measurements are text, pictures are bytes whose number must fit their size. The
// host may be any program that speaks our language, so nothing of an answer is believed
// before it is checked.

#include "api/runtime/devices/devices.h"

#include <optional>

#include "base/bytes.h"
#include "base/text.h"
#include "base/words.h"

namespace runtime {
namespace {

constexpr int kMaxSide = 32768;  // of a wanted photo

// An answer that does not decode.
template <class... T>
Err bad(fmt::format_string<T...> format, T&&... args) {
  return base::wrap(fmt::format(format, std::forward<T>(args)...), ErrInvalidRawInput);
}

// What the flags of an answer say, the strongest reason first.
Err deviceerr(const RawInput& answer) {
  if (answer.Flags & RawFlagDenied) return ErrDeviceDenied;
  if (answer.Flags & RawFlagUnsupported) return ErrDeviceUnsupported;
  if (answer.Flags & RawFlagBusy) return ErrDeviceBusy;
  if (!(answer.Flags & RawFlagFailed)) return {};
  if (answer.Payload.empty()) return ErrHostFailed;
  return Err(fmt::format("{}: {}", ErrHostFailed.text, answer.Payload), ErrHostFailed);
}

// The numbers between white space; nothing when one of them is none.
std::optional<std::vector<double>> numbers(std::string_view text) {
  std::vector<double> values;
  for (std::string_view word : base::words(text)) {
    const auto v = base::number<double>(word);
    if (!v) return {};
    values.push_back(*v);
  }
  return values;
}

// Whether the answer holds as many bytes as its size wants.
bool filled(const RawInput& answer, uint64_t bytes) {
  return answer.Width && answer.Height &&
         answer.Payload.size() == uint64_t(answer.Width) * answer.Height * bytes;
}

std::optional<Camera> parsecamera(std::string_view line) {
  std::vector<std::string_view> fields;
  for (size_t tab; (tab = line.find('\t')) != line.npos; line.remove_prefix(tab + 1))
    fields.push_back(line.substr(0, tab));
  fields.push_back(line);
  if (fields.size() != 6 || fields[0].empty()) return {};
  const auto width = base::number<int64_t>(fields[3]), height = base::number<int64_t>(fields[4]);
  if (!width || !height || *width < 0 || *height < 0) return {};
  return Camera{
      std::string(fields[0]), std::string(fields[1]), std::string(fields[2]), *width, *height,
      fields[5] == "1"};
}

}  // namespace

Result<std::vector<Camera>> ParseCameras(std::string_view text) {
  std::vector<Camera> cameras;
  while (!text.empty()) {
    const std::string_view line = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(line.size() + 1, text.size()));
    if (line.empty()) continue;
    auto camera = parsecamera(line);
    if (!camera) return bad("camera line {}", base::quote(line));
    cameras.push_back(std::move(*camera));
  }
  return cameras;
}

Result<Fix> ParseFix(std::string_view text) {
  const auto v = numbers(text);
  if (!v || v->size() != 4) return bad("location answer {}", base::quote(text));
  const Fix fix{(*v)[0], (*v)[1], (*v)[2], (*v)[3]};
  // Written so that what is not a number fails, too.
  const bool sound =
      std::abs(fix.Latitude) <= 90 && std::abs(fix.Longitude) <= 180 && fix.Accuracy >= 0;
  if (!sound) return bad("location answer {} out of range", base::quote(text));
  return fix;
}

Result<RawInput> HostDevices::ask(uint64_t cap, HostRequest request, Timeout timeout) {
  Answered answer = host_.Ask(cap, std::move(request), timeout);
  if (answer.err && !is(answer.err, ErrHostFailed)) return answer.err;
  if (Err err = deviceerr(answer.record)) return err;
  return std::move(answer.record);
}

Result<std::vector<Camera>> HostDevices::Cameras(Timeout timeout) {
  const auto answer = ask(CapabilityCamera, {.Kind = HostListCameras}, timeout);
  return answer ? ParseCameras(answer->Payload) : answer.err();
}

Result<Picture> HostDevices::Photo(const std::string& camera, int width, int height, uint32_t flags,
                                   Timeout timeout) {
  if (std::min(width, height) < 0 || std::max(width, height) > kMaxSide)
    return base::errorf("photo size {}x{} out of range", width, height);
  auto answer = ask(CapabilityCamera,
                    {.Kind = HostTakePhoto,
                     .Width = uint32_t(width),
                     .Height = uint32_t(height),
                     .Value = int32_t(flags & (PhotoTorch | PhotoFlash | PhotoFlashAuto)),
                     .Payload = camera},
                    timeout);
  if (!answer) return answer.err();
  if (!filled(*answer, 4))
    return bad("photo answer {}x{} with {} bytes", answer->Width, answer->Height,
               answer->Payload.size());
  return Picture{answer->Width, answer->Height, std::move(answer->Payload)};
}

Result<DepthMap> HostDevices::Depth(const std::string& camera, Timeout timeout) {
  const auto answer = ask(CapabilityDepth, {.Kind = HostGetDepth, .Payload = camera}, timeout);
  if (!answer) return answer.err();
  if (!filled(*answer, 2))
    return bad("depth answer {}x{} with {} bytes", answer->Width, answer->Height,
               answer->Payload.size());
  DepthMap map{answer->Width, answer->Height, std::vector<uint16_t>(answer->Payload.size() / 2)};
  const auto* bytes = reinterpret_cast<const uint8_t*>(answer->Payload.data());
  for (uint16_t& mm : map.MM) {
    mm = base::le<uint16_t>(bytes);
    bytes += 2;
  }
  return map;
}

Err HostDevices::SetTorch(const std::string& camera, bool on, Timeout timeout) {
  return ask(CapabilityTorch, {.Kind = HostSetTorch, .Value = on, .Payload = camera}, timeout)
      .err();
}

Result<std::vector<std::string>> HostDevices::Sensors(Timeout timeout) {
  const auto answer = ask(CapabilitySensors, {.Kind = HostListSensors}, timeout);
  if (!answer) return answer.err();
  const auto names = base::words(answer->Payload);
  return std::vector<std::string>(names.begin(), names.end());
}

Result<std::vector<double>> HostDevices::Sample(const std::string& sensor, Timeout timeout) {
  const auto answer = ask(CapabilitySensors, {.Kind = HostReadSensor, .Payload = sensor}, timeout);
  if (!answer) return answer.err();
  auto values = numbers(answer->Payload);
  if (!values) return bad("sensor answer {}", base::quote(answer->Payload));
  if (values->empty()) return bad("sensor answer with no values");
  return std::move(*values);
}

Result<Fix> HostDevices::Location(Timeout timeout) {
  const auto answer = ask(CapabilityLocation, {.Kind = HostGetLocation}, timeout);
  return answer ? ParseFix(answer->Payload) : answer.err();
}

Err HostDevices::Notify(std::string_view title, std::string_view body, std::string_view summary,
                        Timeout timeout) {
  std::string payload;
  for (std::string_view text : {title, body, summary}) {
    if (text.find('\0') != text.npos) return Err("notification text with a NUL");
    payload.append(base::cleanutf8(text)).push_back('\0');
  }
  return ask(CapabilityNotifications, {.Kind = HostPostNotification, .Payload = std::move(payload)},
             timeout)
      .err();
}

}  // namespace runtime
