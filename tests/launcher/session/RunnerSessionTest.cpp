#include "launcher/session/RunnerSession.h"

#include <thread>

#include <gmock/gmock.h>

#include "Common/Files/FileUtil.h"
#include "FileTree.h"
#include "TemporaryFolder.h"
#include "launcher/session/SaveStates.h"
#include "launcher/session/SessionFiles.h"

using namespace Launcher;
using State = RunnerSession::State;

namespace
{
// The user directory must be declared first, since the request and the settings below are made
// from files in it.
struct RunnerSessions : testing::Test
{
  TemporaryFolder user;
  SessionRequest request{SessionMode::Solo, user.Write("main.dol", ""), {}, false};
  FrontendSettings settings = LoadFrontendSettings(user.Path(), true);
  std::string error;

  /// Tells the stand-in what to do.
  void Order(const std::string& orders) { user.Write("runner-orders", orders); }

  std::unique_ptr<RunnerSession> Start()
  {
    return RunnerSession::Start(STAND_IN_RUNNER, user.Path(), request, settings, &error);
  }

  /// The states that the session goes through.
  static std::vector<State> Watch(RunnerSession* session)
  {
    std::vector<State> states;
    // A state is noted only when it differs from the one before, so the result doesn't depend on
    // how often the session was polled.
    while (states.empty() || states.back() != State::Ended)
    {
      const State state = session->Poll();
      if (states.empty() || states.back() != state)
        states.push_back(state);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return states;
  }

  /// What the runner got, without the name of the ready file.
  std::vector<std::string> GetArguments()
  {
    std::vector<std::string> arguments;
    std::istringstream text(ReadWholeFile(user / "runner-arguments"));
    // The file has one argument per line. The cut leaves just the folder of the ready file, whose
    // name changes from run to run; a line without that text is kept whole, as find then returns
    // npos.
    for (std::string line; std::getline(text, line);)
      arguments.push_back(line.substr(0, line.find("/.startup-ready-")));
    return arguments;
  }
};
}  // namespace

TEST_F(RunnerSessions, GetTheArgumentsOfTheirMode)
{
  const std::string folder = user.Path();
  // The second name has characters that a shell would interpret, and it must arrive unchanged as
  // one argument.
  settings.controllers = {"Pad 1", "Pad; $(2)"};
  settings.address = "red-fox-9";
  settings.nickname = "A b";
  const std::string state = user.Write("StateSaves/GXQE01.s01", "");
  const std::vector<std::string> common{"--game", folder + "/main.dol",   "--user-dir",
                                        folder,   "--startup-ready-file", folder};
  const std::vector<std::string> online{"--netplay-port", "2626", "--nickname", "A b",
                                        "--buffer",       "auto"};
  const std::vector<std::string> pads{"--controller", "Pad 1", "--controller", "Pad; $(2)"};

  using Parts = std::vector<std::vector<std::string>>;
  // A save state is passed on in solo mode only: the host case has one too, but expects no
  // "--load-state". The address shows up only when joining.
  const struct
  {
    SessionMode mode;
    std::string save_state;
    bool wayland;
    Parts parts;
  } cases[] = {
      {SessionMode::Solo, "", true, {common, pads, {"--wayland"}}},
      {SessionMode::Solo, state, false, {common, {"--load-state", state}, pads}},
      {SessionMode::Host, state, false, {common, {"--netplay-host"}, online, pads}},
      {SessionMode::Join, "", false, {common, {"--netplay-join", "red-fox-9"}, online, pads}},
  };
  for (const auto& c : cases)
  {
    std::vector<std::string> expected;
    for (const auto& part : c.parts)
      expected.insert(expected.end(), part.begin(), part.end());
    request.mode = c.mode;
    request.save_state = c.save_state;
    request.wayland = c.wayland;

    const auto session = Start();
    ASSERT_TRUE(session) << error;
    // The session must have ended before the noted arguments are read.
    Watch(session.get());
    EXPECT_EQ(session->GetFailure(), "");
    EXPECT_EQ(GetArguments(), expected);
  }
}

TEST_F(RunnerSessions, FollowTheRunnerUntilThePlayerClosesTheLauncher)
{
  // The game would go on for longer than the test wants to wait, so it is Stop that ends it.
  Order("seconds=20");
  auto session = Start();
  ASSERT_TRUE(session) << error;
  while (session->Poll() != State::Running)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  session->Stop();
  Watch(session.get());
  // A game that was stopped on request has not failed.
  EXPECT_EQ(session->GetFailure(), "");
  session.reset();
  // The ready file must be gone once the session object is.
  EXPECT_THAT(
      ReadFileTree(user.Path()),
      testing::Not(testing::Contains(testing::Key(testing::StartsWith(".startup-ready-")))));

  // The order for 20 seconds still holds, so this session is dropped while its game has long to
  // go.
  session = Start();
  session.reset();  // must not wait for the game

  // One that dies early must not leave the loading screen up.
  Order("unready=1");
  session = Start();
  // Watch returns at Ended, and Running must not have come up on the way.
  EXPECT_THAT(Watch(session.get()), testing::Not(testing::Contains(State::Running)));
}

TEST_F(RunnerSessions, TellWhyTheyFailed)
{
  const std::string log = "\nLog: " + (user / "Logs/Vantorel.log");
  // The meaning of a code depends on the mode: 11 is a plain error in solo mode but an
  // incompatible build when joining. A signal is reported as a crash. Only the start and the end
  // of each text are compared, so what lies between may vary.
  const struct
  {
    SessionMode mode;
    const char *code, *text;
  } cases[] = {
      {SessionMode::Solo, "3", "The game ended with an error (code 3). Its last messages:\n\nthe "},
      {SessionMode::Solo, "11", "The game ended with an error (code 11)."},
      {SessionMode::Solo, "KILL", "The game crashed (signal 9)."},
      {SessionMode::Join, "11", "Incompatible netplay build: "},
      {SessionMode::Join, "12", "Game or recomp module mismatch: "},
      {SessionMode::Join, "13", "All four controller slots "},
      {SessionMode::Join, "14", "The host has already started."},
      {SessionMode::Join, "15", "The server is full."},
      {SessionMode::Join, "16", "The host rejected your nickname."},
  };
  for (const auto& c : cases)
  {
    Order(std::string("code=") + c.code);
    request.mode = c.mode;
    const auto session = Start();
    ASSERT_TRUE(session) << error;
    Watch(session.get());
    EXPECT_THAT(session->GetFailure(), testing::StartsWith(c.text));
    EXPECT_THAT(session->GetFailure(), testing::EndsWith(log));
  }
}

TEST_F(RunnerSessions, DontStartWithoutWhatTheyNeed)
{
  const auto runner = user.Path() / "vantorel-run";
  EXPECT_FALSE(RunnerSession::Start(runner, user.Path(), request, settings, &error));
  EXPECT_EQ(error,
            "The game runner is missing: put vantorel-run into the folder " + user.Path().string());
  // The file now exists, so the check for a missing runner passes and it is the start itself that
  // fails.
  user.Write("vantorel-run", "");  // not executable
  EXPECT_FALSE(RunnerSession::Start(runner, user.Path(), request, settings, &error));
  EXPECT_THAT(error, testing::StartsWith("can't start " + runner.string() + ": "));

  request.mode = SessionMode::Join;
  // The address becomes an argument of the runner, where this one would look like an option, so it
  // must be refused before anything starts.
  settings.address = "--wayland";
  EXPECT_FALSE(Start());
  EXPECT_EQ(error, "Room code / Host IP must be a room code, IP address or host name");
}

TEST_F(RunnerSessions, FindTheirFilesWritten)
{
  settings.gecko_codes = {"mute_bgm"};
  ASSERT_TRUE(WriteSessionFiles(user.Path(), "GXQE01", {}, &settings, &error)) << error;
  // Writing the session's files also saves the settings, so the chosen code can be loaded again.
  EXPECT_EQ(LoadFrontendSettings(user.Path(), false).gecko_codes, settings.gecko_codes);

  std::filesystem::remove(user / "GameSettings/GXQP01.ini");
  // A folder in place of the file makes reading fail. The session is for GXQE01 and still fails,
  // because the settings of the other disc are written as well.
  std::filesystem::create_directory(user / "GameSettings/GXQP01.ini");
  EXPECT_FALSE(WriteSessionFiles(user.Path(), "GXQE01", {}, &settings, &error));
  EXPECT_EQ(error, "can't read " + (user / "GameSettings/GXQP01.ini"));
}

TEST_F(RunnerSessions, OfferTheSaveStatesOfTheGame)
{
  const auto now = std::filesystem::file_time_type::clock::now();
  // The ages are in hours and out of order. The newest state must come first, and the one of
  // GXQP01 is left out because it belongs to another disc.
  for (const auto& [name, age] : {std::pair("GXQE01.s01", 3), {"GXQE01.s02", 1}, {"GXQP01.s01", 2}})
  {
    // The times are set by hand, as files written right after each other could hardly be told
    // apart by age.
    std::filesystem::last_write_time(user.Write(std::string("StateSaves/") + name, ""),
                                     now - std::chrono::hours(age));
  }
  std::vector<std::string> names;
  for (const SaveState& state : ListSaveStates(user.Path(), "GXQE01"))
    names.push_back(state.name);
  EXPECT_THAT(names, testing::ElementsAre("GXQE01.s02", "GXQE01.s01"));
}

TEST_F(RunnerSessions, CleanUpAfterAKilledLauncher)
{
  user.Write(".startup-ready-12", "");
  RemoveStaleReadyFiles(user.Path());
  EXPECT_FALSE(FileUtil::Exists(user / ".startup-ready-12"));
  // Clearing away ready files must leave the other files of the user directory alone.
  EXPECT_TRUE(FileUtil::Exists(user / "config.ini"));
}
