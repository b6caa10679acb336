#include "AudioCommon/CubebOutputStream.h"

#include <algorithm>

#include <cubeb/cubeb.h>

#include "Common/Log.h"
#include "Common/SharedLibrary.h"

namespace
{
constexpr const char* NAME = "TOVRAX MORVIN";
constexpr u32 LEAST_LATENCY = 512;  // frames; some sound systems state less than they can keep

/// Loaded at the first use: with the dozens of libraries behind it, it would slow every start of a
/// program that carries the core and plays nothing.
struct Cubeb
{
  Common::SharedLibrary library{Common::SharedLibrary::GetVersionedName("cubeb", 0)};
  decltype(&cubeb_init) init;
  decltype(&cubeb_destroy) destroy;
  decltype(&cubeb_get_min_latency) get_min_latency;
  decltype(&cubeb_stream_init) stream_init;
  decltype(&cubeb_stream_destroy) stream_destroy;
  decltype(&cubeb_stream_start) stream_start;
  decltype(&cubeb_stream_stop) stream_stop;
  bool is_loaded = library.FindFunction("cubeb_init", &init) &&
                   library.FindFunction("cubeb_destroy", &destroy) &&
                   library.FindFunction("cubeb_get_min_latency", &get_min_latency) &&
                   library.FindFunction("cubeb_stream_init", &stream_init) &&
                   library.FindFunction("cubeb_stream_destroy", &stream_destroy) &&
                   library.FindFunction("cubeb_stream_start", &stream_start) &&
                   library.FindFunction("cubeb_stream_stop", &stream_stop);
};

const Cubeb& GetCubeb()
{
  static const Cubeb* const cubeb = new Cubeb;  // a stream may outlive every static object
  return *cubeb;
}
}  // namespace

CubebOutputStream::CubebOutputStream(Source source, const char* sound_system)
    : m_source(std::move(source)), m_sound_system(sound_system)
{
}

bool CubebOutputStream::SetRunning(bool running)
{
  if (!running)
    return !m_stream || GetCubeb().stream_stop(m_stream.get()) == CUBEB_OK;
  // cubeb would end the program over a stream whose sound server has gone.
  if (m_is_lost)
    m_stream.reset();
  return (m_stream || Open()) && GetCubeb().stream_start(m_stream.get()) == CUBEB_OK;
}

bool CubebOutputStream::Open()
{
  m_is_lost = false;
  cubeb* context = nullptr;
  if (!GetCubeb().is_loaded || GetCubeb().init(&context, NAME, m_sound_system) != CUBEB_OK)
  {
    Common::LogError(LogType::Audio, "There is no sound system");
    return false;
  }
  m_context.reset(context);

  cubeb_stream_params parameters{};
  parameters.format = CUBEB_SAMPLE_S16NE;
  parameters.rate = SAMPLE_RATE;
  parameters.channels = 2;
  parameters.layout = CUBEB_LAYOUT_STEREO;
  u32 latency = 0;
  GetCubeb().get_min_latency(context, &parameters, &latency);

  const auto note_loss = [](cubeb_stream*, void* self, cubeb_state state)
  {
    if (state == CUBEB_STATE_ERROR)
      static_cast<CubebOutputStream*>(self)->m_is_lost = true;
  };
  cubeb_stream* stream = nullptr;
  if (GetCubeb().stream_init(context, &stream, NAME, nullptr, nullptr, nullptr, &parameters,
                             std::max(latency, LEAST_LATENCY), &Play, note_loss, this) != CUBEB_OK)
  {
    Common::LogError(LogType::Audio, "There is no sound device");
    m_context.reset();
    return false;
  }
  m_stream.reset(stream);
  return true;
}

long CubebOutputStream::Play(cubeb_stream*, void* self, const void*, void* output, long count)
{
  const std::span frames(static_cast<Frame*>(output), std::size_t(count));
  std::ranges::fill(frames, Frame{});
  if (const Source& source = static_cast<CubebOutputStream*>(self)->m_source)
    source(frames);
  return count;
}

void CubebOutputStream::Closer::operator()(cubeb* context) const
{
  GetCubeb().destroy(context);
}

void CubebOutputStream::Closer::operator()(cubeb_stream* stream) const
{
  GetCubeb().stream_stop(stream);  // waits for its thread, which may still be in a callback
  GetCubeb().stream_destroy(stream);
}
