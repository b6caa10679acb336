#include "Common/Report.h"

#include <curl/curl.h>

#include "Common/SharedLibrary.h"
#include "Common/Threads/Thread.h"

namespace Common
{
namespace
{
enum class EntryType : char
{
  String = 0,
  U32 = 2,
};

void AppendLEB128(std::string* bytes, u64 value)
{
  do
  {
    const u8 low = value & 0x7F;
    value >>= 7;
    bytes->push_back(char(low | (value != 0 ? 0x80 : 0)));
  } while (value != 0);
}

/// Loaded for the first report: with the dozens of libraries behind it, it would slow every start
/// of a program that sends none.
struct Curl
{
  SharedLibrary library{SharedLibrary::GetVersionedName("curl", 4)};
  decltype(&curl_easy_init) init;
  decltype(&curl_easy_cleanup) cleanup;
  decltype(&curl_easy_setopt) setopt;
  decltype(&curl_easy_perform) perform;
  bool is_loaded = library.FindFunction("curl_easy_init", &init) &&
                   library.FindFunction("curl_easy_cleanup", &cleanup) &&
                   library.FindFunction("curl_easy_setopt", &setopt) &&
                   library.FindFunction("curl_easy_perform", &perform);
};
}  // namespace

ReportWriter& ReportWriter::operator=(const ReportWriter& other)
{
  std::string bytes = other.GetBytes();
  std::lock_guard lock(m_mutex);
  m_bytes = std::move(bytes);
  return *this;
}

void ReportWriter::AppendString(std::string_view text)
{
  std::lock_guard lock(m_mutex);
  m_bytes.push_back(char(EntryType::String));
  AppendLEB128(&m_bytes, text.size());
  m_bytes.append(text);
}

void ReportWriter::AppendU32(u32 value)
{
  std::lock_guard lock(m_mutex);
  m_bytes.push_back(char(EntryType::U32));
  AppendLEB128(&m_bytes, value);
}

std::string ReportWriter::GetBytes() const
{
  std::shared_lock lock(m_mutex);
  return m_bytes;
}

bool HttpReportBackend::Send(const std::string& report)
{
  static const Curl& curl = *new Curl;  // the sender may outlive every static object
  if (!curl.is_loaded)
    return false;
  const std::unique_ptr<CURL, decltype(curl.cleanup)> request(curl.init(), curl.cleanup);
  if (!request)
    return false;
  const auto discard =
      +[](char*, std::size_t size, std::size_t count, void*) { return size * count; };
  curl.setopt(request.get(), CURLOPT_URL, m_url.c_str());
  curl.setopt(request.get(), CURLOPT_PROTOCOLS_STR, "https");
  curl.setopt(request.get(), CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(report.size()));
  curl.setopt(request.get(), CURLOPT_POSTFIELDS, report.data());
  curl.setopt(request.get(), CURLOPT_WRITEFUNCTION, discard);
  curl.setopt(request.get(), CURLOPT_FAILONERROR, 1L);
  curl.setopt(request.get(), CURLOPT_TIMEOUT_MS, 5000L);
  // The time-out must not raise a signal in a program with many threads.
  curl.setopt(request.get(), CURLOPT_NOSIGNAL, 1L);
  return curl.perform(request.get()) == CURLE_OK;
}

ReportSenderThread::ReportSenderThread()
{
  m_thread = std::thread([this] { Run(); });
}

ReportSenderThread::~ReportSenderThread()
{
  {
    std::lock_guard lock(m_mutex);
    m_stop = true;
  }
  m_wake.Set();
  m_thread.join();
}

void ReportSenderThread::SetBackend(std::shared_ptr<AnalyticsReportingBackend> backend)
{
  {
    std::lock_guard lock(m_mutex);
    m_backend.swap(backend);
  }
  m_wake.Set();
}

std::shared_ptr<AnalyticsReportingBackend> ReportSenderThread::GetBackend() const
{
  std::lock_guard lock(m_mutex);
  return m_backend;
}

void ReportSenderThread::Push(std::string report)
{
  {
    std::lock_guard lock(m_mutex);
    m_reports.push_back(std::move(report));
  }
  m_wake.Set();
}

void ReportSenderThread::Run()
{
  StartThreadBody("Analytics");
  std::unique_lock lock(m_mutex);
  while (!m_stop)
  {
    if (m_reports.empty())
    {
      lock.unlock();
      m_wake.Wait();
      lock.lock();
      continue;
    }
    const std::string report = std::move(m_reports.front());
    m_reports.pop_front();
    lock.unlock();
    if (const auto backend = GetBackend())
      backend->Send(report);
    lock.lock();
  }
}
}  // namespace Common
