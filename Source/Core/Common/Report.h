#pragma once

#include <deque>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <thread>

#include "Common/Threads/AutoResetEvent.h"
#include "Common/Types.h"

namespace Common
{
/// A serialised report: typed entries behind a format byte. Any thread may append and copy.
class ReportWriter
{
public:
  ReportWriter() = default;
  ReportWriter(const ReportWriter& other) : m_bytes(other.GetBytes()) {}
  ReportWriter& operator=(const ReportWriter& other);

  void AppendString(std::string_view text);
  void AppendCString(const char* text) { AppendString(text); }
  void AppendU32(u32 value);

  std::string GetBytes() const;

private:
  mutable std::shared_mutex m_mutex;  // guards the bytes
  std::string m_bytes{'\x01'};
};

/// Where finished reports go.
class AnalyticsReportingBackend
{
public:
  virtual ~AnalyticsReportingBackend() = default;
  /// May take as long as the network does. False when the report did not arrive.
  virtual bool Send(const std::string& report) = 0;
};

/// Posts each report to an https address, whose certificate must be valid.
class HttpReportBackend final : public AnalyticsReportingBackend
{
public:
  explicit HttpReportBackend(std::string url) : m_url(std::move(url)) {}

  bool Send(const std::string& report) override;
  const std::string& GetURL() const { return m_url; }

private:
  std::string m_url;
};

/// Sends queued reports on a thread of its own. Without a backend they are dropped: what was said
/// while reporting was off stays unsaid.
class ReportSenderThread
{
public:
  ReportSenderThread();
  /// Drops what is still queued.
  ~ReportSenderThread();
  ReportSenderThread(const ReportSenderThread&) = delete;
  ReportSenderThread& operator=(const ReportSenderThread&) = delete;

  void SetBackend(std::shared_ptr<AnalyticsReportingBackend> backend);
  std::shared_ptr<AnalyticsReportingBackend> GetBackend() const;
  void Push(std::string report);

private:
  void Run();

  AutoResetEvent m_wake;
  mutable std::mutex m_mutex;  // guards what follows up to the thread
  std::shared_ptr<AnalyticsReportingBackend> m_backend;
  std::deque<std::string> m_reports;
  bool m_stop = false;
  std::thread m_thread;
};
}  // namespace Common
