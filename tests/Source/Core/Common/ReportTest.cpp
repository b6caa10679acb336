/*
 * Pins the bytes of a report and the way it travels: a sender thread passes queued reports in
 * order to the backend set at the time, and the HTTP backend connects only for https. A backend
 * that collects reports under a mutex lets the test wait for the sender thread. A listening socket
 * on the loopback shows whether a connection was tried.
 */
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <condition_variable>
#include <vector>

#include <gtest/gtest.h>

#include "Common/Report.h"

using namespace std::string_literals;

TEST(ReportWriter, WritesTypeLengthAndBytes)
{
  Common::ReportWriter report;
  report.AppendString("key");
  report.AppendU32(300);
  // A copy stands for itself: what `report` gets later must not show in it.
  const Common::ReportWriter prefix = report;
  report.AppendCString(std::string(200, 'x').c_str());

  // Numbers go out seven bits at a time, lowest first, with 0x80 on each byte but the last: 300 =
  // 2 * 128 + 44 gives 0xAC, 0x02. The suffix `s` keeps the zero bytes, at which a C string would
  // end.
  EXPECT_EQ(prefix.GetBytes(), "\x01\x00\x03key\x02\xAC\x02"s);
  // The length 200 = 128 + 72 takes two bytes as well, 0xC8 and 0x01.
  EXPECT_EQ(report.GetBytes(), prefix.GetBytes() + "\x00\xC8\x01"s + std::string(200, 'x'));
}

namespace
{
class CollectingBackend : public Common::AnalyticsReportingBackend
{
public:
  bool Send(const std::string& report) override
  {
    std::lock_guard lock(m_mutex);
    m_reports.push_back(report);
    m_arrived.notify_all();
    return true;
  }

  std::vector<std::string> WaitFor(std::size_t count)
  {
    std::unique_lock lock(m_mutex);
    // The condition also covers reports that came before the wait, and wake-ups without a new one.
    m_arrived.wait(lock, [&] { return m_reports.size() >= count; });
    return m_reports;
  }

private:
  std::mutex m_mutex;
  std::condition_variable m_arrived;
  std::vector<std::string> m_reports;
};
}  // namespace

TEST(ReportSenderThread, SendsInOrderToTheCurrentBackend)
{
  const auto first = std::make_shared<CollectingBackend>();
  const auto second = std::make_shared<CollectingBackend>();
  {
    Common::ReportSenderThread sender;
    sender.SetBackend(first);
    sender.Push("a");
    sender.Push("b");
    // Without this wait, `b` might still be queued when the backend changes.
    EXPECT_EQ(first->WaitFor(2), (std::vector<std::string>{"a", "b"}));
    sender.SetBackend(second);
    sender.Push("c");
    EXPECT_EQ(second->WaitFor(1), std::vector<std::string>{"c"});
    EXPECT_EQ(first.use_count(), 1) << "the old one was let go";
  }
  EXPECT_EQ(second.use_count(), 1);
}

TEST(HttpReportBackend, ConnectsOnlyToAnEncryptedAddress)
{
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{};
  address.sin_family = AF_INET;
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  socklen_t size = sizeof(address);
  // Port 0 lets the system choose a free one, which `getsockname` reads back below.
  ASSERT_EQ(bind(listener, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(listener, 1), 0);
  ASSERT_EQ(getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size), 0);

  const std::string port = std::to_string(ntohs(address.sin_port));
  EXPECT_FALSE(Common::HttpReportBackend("http://127.0.0.1:" + port + "/report").Send("x"));
  // A pending connection makes a listening socket readable, and a time-out of 0 only looks; so 0
  // here means that nobody tried.
  pollfd waiting{listener, POLLIN, 0};
  EXPECT_EQ(poll(&waiting, 1, 0), 0);

  // A proxy from the environment would otherwise be asked in place of the listener.
  setenv("no_proxy", "*", 1);
  // Nobody answers, so it gives up after its time-out.
  EXPECT_FALSE(Common::HttpReportBackend("https://127.0.0.1:" + port + "/report").Send("x"));
  EXPECT_EQ(poll(&waiting, 1, 0), 1);
  close(listener);
}
