/*
 * Reads `config.ini` into a `FrontendSettings` and writes it back, both driven by the table
 * `FIELDS`. Loading trims the lines one by one, gives them to `ReadLine`, stops at the first
 * refused one and leaves to `FinishReading` what depends on the file as a whole. Saving goes
 * through `NormalizeSettings`, `CheckSettings` and `FormatSettings` in that order before the file
 * is touched, and then passes the cheat choices on. Loading can create a missing file through
 * `SaveControllerChoice`, which loads in its turn, but without creating. The code keeps no state
 * between calls.
 */
#include "launcher/settings/FrontendSettings.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <optional>
#include <utility>

#include "Common/Files/FileUtil.h"
#include "Common/Text.h"
#include "launcher/Failure.h"
#include "launcher/UserFile.h"
#include "launcher/session/CheatSettings.h"
#include "launcher/settings/BuiltinCheats.h"
#include "launcher/settings/IniLines.h"
#include "launcher/settings/TextRules.h"

namespace Launcher
{
namespace
{
namespace fs = std::filesystem;

// The scale multiplies the game's 640x528, so 1920x1080 with scale 3 renders 1920x1584 inside.
// Screens of one height share a scale, however wide they are. Keys are in lower case because
// `ReadResolution` lowers the file's text before it is compared with them.
constexpr ResolutionPreset RESOLUTION_PRESETS[] = {
    {"640x480", 1, "480p - Original", 640, 480},
    {"1280x800", 2, "800p - Steam Deck (1280 x 800)", 1280, 800},
    {"1280x720", 2, "720p", 1280, 720},
    {"1920x1080", 3, "1080p", 1920, 1080},
    {"2560x1080", 3, "1080p Ultrawide (2560 x 1080)", 2560, 1080},
    {"2560x1440", 4, "1440p", 2560, 1440},
    {"3440x1440", 4, "1440p Ultrawide (3440 x 1440)", 3440, 1440},
    {"3840x2160", 6, "4K", 3840, 2160},
    {"5120x2160", 6, "4K / 5K2K Ultrawide (5120 x 2160)", 5120, 2160},
};

// The order counts: `GetAvailableBackends` returns the last two entries. The values are spelled as
// `NormalizeBackendName` returns them.
constexpr BackendChoice BACKEND_CHOICES[] = {
    {"D3D", "Direct3D 11"},
    {"D3D12", "Direct3D 12"},
    // Available here:
    {"Vulkan", "Vulkan"},
    {"OGL", "OpenGL"},
};

// Must agree with the `Controller<0>` to `Controller<3>` entries of `FIELDS`; `NormalizeSettings`
// cuts longer lists to this length.
constexpr std::size_t CONTROLLER_PORTS = 4;
// In bytes, since it is compared with `std::string::size`; a letter outside ASCII takes more than
// one in UTF-8.
constexpr std::size_t LONGEST_NICKNAME = 30;

constexpr char INVALID_SETTINGS[] = "invalid frontend settings";
// Serves reading and saving alike. Its bounds repeat those in `IsBuffer` and have to change with
// them.
constexpr char INVALID_BUFFER[] = "netplay buffer must be auto or a value from 1 to 20";

// Compares exactly. The reader lowers its text first, but saving doesn't, so a caller must pass
// "fxaa" and not "FXAA".
bool IsAntiAliasing(std::string_view text)
{
  return text == "off" || text == "fxaa" || text == "msaa4";
}

bool IsAnisotropy(s32 value)
{
  return value == 1 || value == 2 || value == 4 || value == 8 || value == 16;
}

// Empty stands for "preserve", the word that the file uses instead.
bool IsAspectRatio(std::string_view text)
{
  return text.empty() || text == "16:9" || text == "21:9" || text == "4:3";
}

/// ASCII digits and nothing else.
std::optional<u32> ParseDecimal(std::string_view text)
{
  u32 value;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  // For an unsigned type `from_chars` takes neither a sign nor leading white space, and a number
  // too big for 32 bits is an error. The second test refuses leftovers, as in "20ms". `value` is
  // set only when both tests pass.
  if (error != std::errc() || end != text.data() + text.size())
    return std::nullopt;
  return value;
}

bool IsBuffer(std::string_view text)
{
  const std::optional<u32> frames = ParseDecimal(text);
  return text == "auto" || (frames && *frames >= 1 && *frames <= 20);
}

/// Sets scale, width and height. A resolution that is no preset renders at a multiple of the game's
/// own size and leaves the output size open.
bool ResolveResolution(FrontendSettings* settings)
{
  const std::string& resolution = settings->resolution;
  const auto preset = std::ranges::find(RESOLUTION_PRESETS, resolution, &ResolutionPreset::key);
  if (preset != std::end(RESOLUTION_PRESETS))
  {
    // The caller's earlier scale and size are overwritten in either branch, so the three values
    // always fit the resolution.
    settings->scale = preset->scale;
    settings->width = preset->width;
    settings->height = preset->height;
    return true;
  }

  settings->width = settings->height = 0;
  // Two sizes outside the preset list have a scale of their own. Zero marks a resolution not
  // recognized so far.
  settings->scale = resolution == "5120x2880" ? 8 : resolution == "7680x4320" ? 12 : 0;
  for (s32 i = 1; i <= 12; ++i)
  {
    // The text must match exactly: "1920x1584" is 640 * 3 by 528 * 3 and gives scale 3, while
    // "1920x1500" matches no step and leaves 0, which makes the function return false.
    if (resolution == std::to_string(640 * i) + "x" + std::to_string(528 * i))
      settings->scale = i;
  }
  return settings->scale != 0;
}

/// A line of `config.ini`.
struct Field
{
  // In lower case for a setting, because `ReadLine` lowers the file's key before it searches. For
  // a section or a comment it is the whole line as written.
  std::string_view key;
  /// Takes the trimmed value; false refuses the file. A field without it is a section or a comment.
  bool (*read)(FrontendSettings* settings, const std::string& value) = nullptr;
  /// Nothing when there is no line to write. Keys that only older files hold have no writer.
  std::optional<std::string> (*write)(const FrontendSettings& settings) = nullptr;
  std::string_view refusal = {};
};

using Written = std::optional<std::string>;

// The member is a template argument, so the lambdas capture nothing and convert to plain function
// pointers. That is what lets `FIELDS` be a constant table.
template <auto member>
constexpr Field Flag(std::string_view key)
{
  return {key,
          [](FrontendSettings* settings, const std::string& value)
          { return ParseBoolValue(ToLowerAscii(value), &(settings->*member)); },
          [](const FrontendSettings& settings) -> Written
          { return settings.*member ? "true" : "false"; }};
}

// Accepts any text. Where the content matters, as for the nickname and the address,
// `FinishReading` checks it.
template <auto member>
constexpr Field Text(std::string_view key)
{
  return {key,
          [](FrontendSettings* settings, const std::string& value)
          {
            settings->*member = value;
            return true;
          },
          [](const FrontendSettings& settings) -> Written { return settings.*member; }};
}

/// An unusable binding is no reason to refuse the file: the default stays.
template <auto member, auto is_valid>
constexpr Field Binding(std::string_view key)
{
  return {key,
          [](FrontendSettings* settings, const std::string& value)
          {
            if (is_valid(value))
              settings->*member = value;
            return true;
          },
          [](const FrontendSettings& settings) -> Written { return settings.*member; }};
}

template <std::size_t port>
constexpr Field Controller(std::string_view key)
{
  return {key,
          [](FrontendSettings* settings, const std::string& value)
          {
            // The lines may come in any order and with gaps: "controller3" alone makes three
            // entries, the first two empty. `FinishReading` removes the empty ones.
            if (settings->controllers.size() <= port)
              settings->controllers.resize(port + 1);
            settings->controllers[port] = value;
            return true;
          },
          [](const FrontendSettings& settings) -> Written
          {
            // No device for this port means no line in the file, rather than a line with an empty
            // value.
            if (port >= settings.controllers.size())
              return std::nullopt;
            return settings.controllers[port];
          }};
}

// Accepts everything for now; `ResolveResolution` decides at the end of the file whether the text
// is usable.
bool ReadResolution(FrontendSettings* settings, const std::string& value)
{
  settings->resolution = ToLowerAscii(value);
  return true;
}

bool ReadAspectRatio(FrontendSettings* settings, const std::string& value)
{
  const std::string ratio = ToLowerAscii(value);
  settings->aspect_ratio = ratio == "preserve" ? "" : ratio;
  // `ratio` is tested too, because a bare "aspect_ratio=" would otherwise pass as "preserve",
  // which is stored as an empty string.
  return !ratio.empty() && IsAspectRatio(settings->aspect_ratio);
}

bool ReadAntiAliasing(FrontendSettings* settings, const std::string& value)
{
  settings->anti_aliasing = ToLowerAscii(value);
  return IsAntiAliasing(settings->anti_aliasing);
}

bool ReadAnisotropy(FrontendSettings* settings, const std::string& value)
{
  // "08" is no value of the list, though it is a number.
  settings->anisotropy = s32(ParseDecimal(value).value_or(0));
  // Text that is no number has become 0 by now, which isn't in the list either.
  return IsAnisotropy(settings->anisotropy) && !value.starts_with('0');
}

// Serves the keys "backend" and "graphics_backend". If a file has both, the later line wins.
bool ReadBackend(FrontendSettings* settings, const std::string& value)
{
  settings->backend = NormalizeBackendName(value);
  return !settings->backend.empty();
}
constexpr std::string_view UNKNOWN_BACKEND = "graphics_backend must be D3D, D3D12, Vulkan or OGL";

bool ReadGeckoCodes(FrontendSettings* settings, const std::string& value)
{
  // A second line with this key replaces the first instead of adding to it.
  settings->gecko_codes.clear();
  for (const std::string& piece : Common::SplitString(value, ','))
  {
    const std::string id = ToLowerAscii(TrimAscii(piece));
    // Unknown and repeated ids are dropped without an error, so a cheat missing from the catalog
    // doesn't make the file unreadable.
    if (FindBuiltinCheat(id) && std::ranges::count(settings->gecko_codes, id) == 0)
      settings->gecko_codes.push_back(id);
  }
  return true;
}

Written WriteGeckoCodes(const FrontendSettings& settings)
{
  std::string ids;
  for (const std::string& id : settings.gecko_codes)
    ids += (ids.empty() ? "" : ",") + id;
  // Without any ids this is an empty string and not `nullopt`, so the key still gets its line.
  return ids;
}

bool ReadPort(FrontendSettings* settings, const std::string& value)
{
  const u32 port = ParseDecimal(value).value_or(0);
  settings->port = u16(port);
  // Tests the 32-bit number and not the stored one: 65537 cut to 16 bits would be 1 and look
  // valid.
  return port >= 1 && port <= 65535;
}

bool ReadBuffer(FrontendSettings* settings, const std::string& value)
{
  settings->buffer = ToLowerAscii(value);
  return IsBuffer(settings->buffer);
}

/// The whole file, in the order in which it is written.
constexpr Field FIELDS[] = {
    {"# Vantorel frontend settings"},
    {"# Resolution presets select output dimensions and a matching internal render scale."},
    {"[Video]"},
    {"resolution", ReadResolution, [](const auto& s) -> Written { return s.resolution; }},
    {"aspect_ratio", ReadAspectRatio,
     [](const auto& s) -> Written { return s.aspect_ratio.empty() ? "preserve" : s.aspect_ratio; },
     "aspect_ratio must be preserve, 16:9, 21:9 or 4:3"},
    Flag<&FrontendSettings::vsync>("vsync"),
    {"anti_aliasing", ReadAntiAliasing, [](const auto& s) -> Written { return s.anti_aliasing; },
     "anti_aliasing must be off, fxaa or msaa4"},
    {"anisotropy", ReadAnisotropy,
     [](const auto& s) -> Written { return std::to_string(s.anisotropy); },
     "anisotropy must be 1, 2, 4, 8 or 16"},
    Flag<&FrontendSettings::boost_on_x>("boost_on_x"),
    {"backend", ReadBackend, [](const auto& s) -> Written { return s.backend; }, UNKNOWN_BACKEND},
    {"graphics_backend", ReadBackend, nullptr, UNKNOWN_BACKEND},
    Flag<&FrontendSettings::fullscreen>("fullscreen"),
    Flag<&FrontendSettings::show_fps_in_title>("show_fps_in_title"),
    {"[Mods]"},
    Flag<&FrontendSettings::custom_textures>("custom_textures"),
    Flag<&FrontendSettings::graphics_mods>("graphics_mods"),
    {"[Gameplay]"},
    Flag<&FrontendSettings::cheats>("cheats"),
    {"gecko_codes", ReadGeckoCodes, WriteGeckoCodes},
    {"[Input]"},
    {"controller", Text<&FrontendSettings::controller>("").read},
    Controller<0>("controller1"),
    Controller<1>("controller2"),
    Controller<2>("controller3"),
    Controller<3>("controller4"),
    Flag<&FrontendSettings::steering_wheel>("steering_wheel"),
    Text<&FrontendSettings::wheel_device>("wheel_device"),
    Binding<&FrontendSettings::wheel_steering, IsValidAxisBinding>("wheel_steering"),
    Binding<&FrontendSettings::wheel_gas, IsValidAxisBinding>("wheel_gas"),
    Binding<&FrontendSettings::wheel_brake, IsValidAxisBinding>("wheel_brake"),
    Flag<&FrontendSettings::wheel_force_reverse>("wheel_force_reverse"),
    Text<&FrontendSettings::z_button_device>("z_button_device"),
    Binding<&FrontendSettings::z_button, IsAllowedZTrigger>("z_button"),
    {"[Netplay]"},
    Text<&FrontendSettings::nickname>("nickname"),
    Text<&FrontendSettings::address>("address"),
    {"port", ReadPort, [](const auto& s) -> Written { return std::to_string(s.port); },
     "netplay port must be between 1 and 65535"},
    {"buffer", ReadBuffer, [](const auto& s) -> Written { return s.buffer; }, INVALID_BUFFER},
};

/// Empty on success.
std::string ReadLine(FrontendSettings* settings, const std::string& line)
{
  // Section headers are skipped like comments, so a key counts wherever it stands in the file.
  // Keys must therefore be unique across all sections of `FIELDS`.
  if (line.empty() || line[0] == '#' || line[0] == ';' || line[0] == '[')
    return {};
  std::string key, value;
  if (!SplitSetting(line, &key, &value))
    return "invalid config.ini line: " + line;

  const auto field = std::ranges::find(FIELDS, ToLowerAscii(key), &Field::key);
  // Unknown keys are passed over, so a file that holds more than this table still loads. The next
  // save drops them, since `FormatSettings` writes from `FIELDS` alone.
  if (field == std::end(FIELDS) || !field->read || field->read(settings, value))
    return {};
  if (!field->refusal.empty())
    return std::string(field->refusal);
  // Of the readers in `FIELDS` without a refusal text, just those made by `Flag` can return false.
  // A new reader that can refuse needs a text of its own.
  return std::string(field->key) + " must be true or false";
}

/// Checks what no single line can tell. Empty on success.
std::string FinishReading(FrontendSettings* settings)
{
  // The resolution has no default in the record, so an empty one means that the line is missing or
  // has no value.
  if (settings->resolution.empty())
    return "config.ini is missing resolution=<width>x<height>";

  // Closes the gaps: devices read for ports 1 and 3 end up as the first two entries. After that
  // the single `controller` and the list fill each other in, the list from an older file or
  // `controller` from the first entry.
  std::erase(settings->controllers, "");
  if (settings->controllers.empty() && !settings->controller.empty())
    settings->controllers = {settings->controller};
  else if (!settings->controllers.empty() && settings->controller.empty())
    settings->controller = settings->controllers[0];

  if (settings->nickname.empty())
    return "netplay nickname cannot be empty";
  if (settings->nickname.size() > LONGEST_NICKNAME)
    return "netplay nickname cannot exceed 30 characters";
  if (!IsValidHostName(settings->address))
    return "netplay address must be an IPv4 address or hostname";
  // Fills in scale, width and height, which the file doesn't hold.
  if (!ResolveResolution(settings))
  {
    return "unsupported Pelorin internal resolution '" + settings->resolution +
           "'; use a listed display resolution or an exact 640x528 multiple up to 12x";
  }
  return {};
}

/// The settings as the file will give them back, so that what is checked is what is read later.
FrontendSettings NormalizeSettings(FrontendSettings settings)
{
  // Reading trims each value, so spaces at the ends would be lost anyway. Trimming here lets the
  // checks see the text that comes back.
  for (std::string* text :
       {&settings.resolution, &settings.wheel_device, &settings.wheel_steering, &settings.wheel_gas,
        &settings.wheel_brake, &settings.z_button_device, &settings.nickname, &settings.address})
  {
    *text = TrimAscii(*text);
  }
  settings.resolution = ToLowerAscii(settings.resolution);
  // An unknown name becomes empty, which `CheckSettings` then refuses.
  settings.backend = NormalizeBackendName(settings.backend);

  if (settings.controllers.size() > CONTROLLER_PORTS)
    settings.controllers.resize(CONTROLLER_PORTS);
  for (std::string& device : settings.controllers)
    device = TrimAscii(device);

  const FrontendSettings defaults;
  for (const auto axis : {&FrontendSettings::wheel_steering, &FrontendSettings::wheel_gas,
                          &FrontendSettings::wheel_brake})
  {
    // `Binding` would skip such a value on reading and keep the default, so the default is what
    // gets written. A bad Z button isn't replaced here but refused by `CheckSettings`.
    if (!IsValidAxisBinding(settings.*axis))
      settings.*axis = defaults.*axis;
  }

  for (std::string& id : settings.gecko_codes)
    id = ToLowerAscii(TrimAscii(id));
  std::erase_if(settings.gecko_codes, [](const std::string& id) { return !FindBuiltinCheat(id); });
  return settings;
}

/// Takes normalized settings. Empty when `config.ini` may hold them.
std::string CheckSettings(const FrontendSettings& settings)
{
  // A line break inside a value would end its line, and the rest would be read as a line of its
  // own: the nickname "A", a break and "port=1" would change the port.
  const auto has_line_break = [](const std::string& text)
  { return text.find_first_of("\r\n") != text.npos; };
  // A copy, because `ResolveResolution` writes its results into the record that it gets.
  FrontendSettings resolved = settings;
  if (!IsAntiAliasing(settings.anti_aliasing) || !IsAnisotropy(settings.anisotropy) ||
      !IsAspectRatio(settings.aspect_ratio) || !ResolveResolution(&resolved) ||
      settings.backend.empty() || settings.nickname.empty() ||
      settings.nickname.size() > LONGEST_NICKNAME || has_line_break(settings.nickname) ||
      settings.port == 0)
  {
    return INVALID_SETTINGS;
  }
  if (!IsValidHostName(settings.address))
    return "Room code / Host IP must be a room code, IP address or host name";
  if (!IsBuffer(settings.buffer))
    return INVALID_BUFFER;
  if (std::ranges::any_of(settings.controllers, has_line_break))
    return "controller device cannot contain a newline";
  if (has_line_break(settings.wheel_device))
    return "wheel device cannot contain a newline";
  // An empty binding is allowed and stands for the profile's default.
  if (has_line_break(settings.z_button_device) ||
      !(settings.z_button.empty() || IsAllowedZTrigger(settings.z_button)))
  {
    return "invalid Z button binding";
  }
  return {};
}

std::string FormatSettings(const FrontendSettings& settings)
{
  std::string text;
  for (const Field& field : FIELDS)
  {
    // Entries without a reader are sections and comments, copied as they are. An entry with a
    // reader but no writer, such as "graphics_backend", leaves no line.
    if (!field.read)
      text += std::string(field.key) + "\n";
    else if (const Written value = field.write ? field.write(settings) : std::nullopt)
      text += std::string(field.key) + "=" + *value + "\n";
  }
  return text;
}

fs::path GetSettingsPath(const fs::path& user_directory)
{
  return user_directory / "config.ini";
}

/// Empty on success.
std::string StoreSettings(const fs::path& user_directory, const FrontendSettings& settings)
{
  // Comes before anything on disk is touched, so refused settings leave even the directory as it
  // was.
  if (std::string error = CheckSettings(settings); !error.empty())
    return error;

  std::error_code error;
  fs::create_directories(user_directory, error);
  if (error)
    return "can't create user directory: " + error.message();

  std::string failure;
  WriteUserFile(GetSettingsPath(user_directory), FormatSettings(settings), &failure);
  return failure;
}

// Starts from a fresh record, so nothing of a half-read file reaches the caller.
FrontendSettings WithError(std::string error)
{
  FrontendSettings settings;
  settings.error = std::move(error);
  return settings;
}
}  // namespace

std::span<const ResolutionPreset> GetResolutionPresets()
{
  return RESOLUTION_PRESETS;
}

std::span<const BackendChoice> GetBackendChoices()
{
  return BACKEND_CHOICES;
}

std::span<const BackendChoice> GetAvailableBackends()
{
  // The last two entries of `BACKEND_CHOICES`, Vulkan and OpenGL.
  return std::span(BACKEND_CHOICES).last(2);
}

void ReplaceUnavailableBackend(FrontendSettings* settings)
{
  // Matches "D3D" and "D3D12", and puts "Vulkan" in their place, the first of the available ones.
  if (settings->backend.starts_with("D3D"))
    settings->backend = GetAvailableBackends()[0].value;
}

FrontendSettings LoadFrontendSettings(const fs::path& user_directory, bool create_if_missing)
{
  const fs::path path = GetSettingsPath(user_directory);
  if (!fs::exists(path) && create_if_missing)
  {
    std::string error;
    // `SaveControllerChoice` loads the settings again, but with `create_if_missing` false, so the
    // two don't call each other without end. The new file has the record's defaults apart from the
    // resolution.
    if (!SaveControllerChoice(user_directory, "1920x1080", true, "", &error))
      return WithError(std::move(error));
  }

  std::string text;
  if (!FileUtil::LoadFileContents(path, &text))
    return WithError("can't open " + path.string());

  FrontendSettings settings;
  for (const std::string& line : Common::SplitString(text, '\n'))
  {
    // Trimming also takes off the carriage return that a file with Windows line ends leaves before
    // each split.
    if (std::string error = ReadLine(&settings, TrimAscii(line)); !error.empty())
      return WithError(std::move(error));
  }
  if (std::string error = FinishReading(&settings); !error.empty())
    return WithError(std::move(error));
  return settings;
}

bool SaveFrontendSettings(const fs::path& user_directory, const FrontendSettings& settings,
                          std::string* error)
{
  // What is checked, stored and handed to the cheat files is this one normalized copy; the
  // caller's record stays as it is.
  const FrontendSettings normalized = NormalizeSettings(settings);
  if (std::string failure = StoreSettings(user_directory, normalized); !failure.empty())
    return Fail(error, std::move(failure));

  // The settings are stored; a session writes the cheat files again and reports what is wrong then.
  try
  {
    // Only file system errors are swallowed here. Any other exception goes on to the caller, with
    // `config.ini` already stored.
    WriteCheatSettings(user_directory, normalized.cheats, normalized.gecko_codes);
  }
  catch (const fs::filesystem_error&)
  {
  }
  return true;
}

bool SaveControllerChoice(const fs::path& user_directory, std::string_view resolution,
                          bool show_fps, std::string_view controller, std::string* error)
{
  // The `error` of a failed load is deliberately not looked at: the record then holds defaults,
  // and these are saved with the three choices. The text itself isn't written, as `FIELDS` has no
  // entry for it.
  FrontendSettings settings = LoadFrontendSettings(user_directory, false);
  settings.resolution = resolution;
  settings.show_fps_in_title = show_fps;

  const std::string device = TrimAscii(controller);
  const bool is_first = !settings.controllers.empty() && settings.controllers[0] == device;
  // No device empties the list, so no controller lines are written. A device that is already first
  // leaves the list alone and keeps the other ports.
  if (device.empty())
    settings.controllers.clear();
  else if (!is_first)
    settings.controllers = {device};
  return SaveFrontendSettings(user_directory, settings, error);
}
}  // namespace Launcher
