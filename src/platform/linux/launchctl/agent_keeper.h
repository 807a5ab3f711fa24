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

/// The files of one agent: its current state, and a lock that its keeper holds. The keeper is the process
/// that keeps the agent running.
struct AgentFiles {
    std::filesystem::path state;
    std::filesystem::path lock;
};

/// The subcommand with which a keeper starts an agent's program: `run-supervised KEEPER PROGRAM...`.
inline constexpr std::string_view kRunSupervised = "run-supervised";
/// Replaces this process with the agent's program. If the keeper is killed, the program receives a SIGTERM,
/// because it would otherwise continue to run unsupervised. Returns an exit status if it fails.
int run_supervised(pid_t keeper, std::span<const std::string> command);

/// Written to the state file by a keeper on a computer without a desktop.
inline constexpr std::string_view kNoDesktop = "\tdesktop = none\n";

/// Blocks until the agent's keeper on another desktop has ended, and returns the agent's lock. Returns
/// std::nullopt if this desktop is closed first or if `is_needed` returns false.
std::optional<base::FileLock> wait_for_agent_lock(const AgentFiles& files,
                                                  const std::function<bool()>& is_needed);

/// Runs the agent's program, and restarts it as configured. Returns after this process has received a SIGTERM
/// or the user has logged out; it then also ends the program. Calls `started` once the state file has been
/// written.
void keep_agent(const LaunchAgent& agent, const AgentFiles& files, const std::function<void()>& started);

}  // namespace quillomar::platform
