#pragma once

#include <filesystem>
#include <functional>

#include "platform/linux/launchctl/launch_agent.h"

namespace quillomar::platform {

/// Where it is written what an agent does now, and who keeps it alive: the process that holds the lock.
struct AgentFiles {
    std::filesystem::path state;
    std::filesystem::path lock;
};

/// Runs the agent's program, and starts it again as the agent says, until this process gets a SIGTERM or the
/// person logs out of the desktop. Then the program is ended too. `started` is called once the state is
/// written.
void keep_agent(const LaunchAgent& agent, const AgentFiles& files, const std::function<void()>& started);

}  // namespace quillomar::platform
