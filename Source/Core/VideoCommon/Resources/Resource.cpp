/*
 * Runs a resource's build as a row of tasks, from `Prepare` to `Build`, keeping its place between
 * calls of `Process`. A task that waits runs again at the next call, and an error stops the build
 * until a restart. Asset events restart the resource together with all that depends on it,
 * directly or not, from the first task.
 */
#include "VideoCommon/Resources/Resource.h"

#include <utility>

#include "Common/Log.h"

namespace VideoCommon
{
Resource::Resource(ResourceContext context) : m_context(std::move(context)) {}

Resource::~Resource() = default;

void Resource::Process()
{
  MarkAssetsUsed();
  if (m_state != State::Failed)
    RunTasks();
}

void Resource::OnAssetLoaded()
{
  RestartWithDependents(State::Pending);
}

void Resource::OnAssetLoadFailed()
{
  RestartWithDependents(State::Failed);
}

void Resource::OnAssetUnloading()
{
  for (Resource* const resource : WithDependents())
  {
    if (resource->ReleaseData())
      resource->RestartWithDependents(State::Pending);
  }
}

Resource::TaskResult Resource::Fail(std::string_view reason) const
{
  LogError(LogType::Video, "Asset '{}' can't be used: {}", m_context.asset_id, reason);
  return TaskResult::Error;
}

void Resource::RunTasks()
{
  while (m_task != Task::Done)
  {
    const TaskResult result = RunTask();
    if (result == TaskResult::Error)
      m_state = State::Failed;
    if (result != TaskResult::Complete)
      return;
    // Relies on the order of the enumerators, with `Done` last.
    m_task = Task(u32(m_task) + 1);
  }
  m_state = State::Ready;
}

Resource::TaskResult Resource::RunTask()
{
  switch (m_task)
  {
    case Task::Prepare:
      Prepare();
      return TaskResult::Complete;
    case Task::FetchAssetData:
    {
      const TaskResult result = FetchAssetData();
      if (result == TaskResult::Waiting)
        RequestAssets();
      return result;
    }
    case Task::ResolveDependencies:
      return ResolveDependencies();
    case Task::Build:
      return Build();
    default:
      LogError(LogType::Video, "Unknown task '{}' for resource '{}'", u32(m_task),
               m_context.asset_id);
      return TaskResult::Waiting;
  }
}

std::vector<Resource*> Resource::WithDependents()
{
  // `found` is result and queue at once, hence the index: `push_back` may move the elements. If B
  // and C depend on A, and D on both, this gives A, then B and C, then D once.
  std::vector<Resource*> found{this};
  std::unordered_set<Resource*> seen{this};
  for (std::size_t next = 0; next < found.size(); ++next)
  {
    for (Resource* const dependent : found[next]->m_dependents)
    {
      if (seen.insert(dependent).second)
        found.push_back(dependent);
    }
  }
  return found;
}

void Resource::RestartWithDependents(State state)
{
  for (Resource* const resource : WithDependents())
  {
    resource->m_state = state;
    resource->m_task = Task::Prepare;
  }
}
}  // namespace VideoCommon
