#pragma once

#include <sys/types.h>

#include <filesystem>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/file_lock.h"
#include "platform/launch_agent.h"

namespace quillomar::platform {

/// Where it is written what an agent does now, and who keeps it alive: the process that holds the lock.
struct AgentFiles {
    std::filesystem::path state;
    std::filesystem::path lock;
};

/// The command with which a keeper has this program run an agent's: `bound KEEPER PROGRAM...`.
inline constexpr std::string_view kBoundRun = "bound";
/// Becomes the agent's program, which gets a SIGTERM should its keeper be killed: nobody else would know of
/// it. Returns an exit status when it can't.
int run_bound(pid_t keeper, std::span<const std::string> command);

/// What a keeper on a computer without a desktop writes into the state.
inline constexpr std::string_view kNoDesktop = "\tdesktop = none\n";

/// Waits until the agent's keeper on another desktop has ended. Nothing when this desktop closes before that,
/// or the agent is no longer `wanted`.
std::optional<base::FileLock> await_turn(const AgentFiles& files, const std::function<bool()>& wanted);

/// Runs the agent's program, and starts it again as the agent says, until this process gets a SIGTERM or the
/// person logs out of the desktop. Then the program is ended too. `started` is called once the state is
/// written.
void keep_agent(const LaunchAgent& agent, const AgentFiles& files, const std::function<void()>& started);

}  // namespace quillomar::platform
