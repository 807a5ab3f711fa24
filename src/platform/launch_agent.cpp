#include "platform/launch_agent.h"

#include <algorithm>

#include "base/environment.h"
#include "base/files.h"
#include "platform/property_list.h"

namespace quillomar::platform {
namespace {

constexpr std::size_t kMaxPropertyListSize = 1 << 20;

std::optional<std::filesystem::path> path_in(const PropertyList& list, const char* key) {
    const auto* path = list.find<std::string>(key);
    return path ? std::optional<std::filesystem::path>(*path) : std::nullopt;
}

std::expected<LaunchAgent, std::string> parse(const std::string& text) {
    TRY(const PropertyList list, PropertyList::read(text));
    LaunchAgent agent;
    if (const auto* label = list.find<std::string>("Label")) agent.label = *label;
    if (!is_label(agent.label)) return fail(std::string("no usable Label"));
    if (const auto* arguments = list.find<PropertyList::Array>("ProgramArguments")) {
        for (const PropertyList& argument : *arguments) {
            const auto* content = std::get_if<std::string>(&argument.content);
            if (!content) return fail(std::string("ProgramArguments must contain only strings"));
            agent.program_arguments.push_back(*content);
        }
    }
    if (agent.program_arguments.empty()) return fail(std::string("no ProgramArguments"));
    if (const auto* variables = list.find<PropertyList::Dictionary>("EnvironmentVariables")) {
        for (const auto& [name, value] : *variables) {
            if (const auto* content = std::get_if<std::string>(&value.content))
                agent.environment[name] = *content;
        }
    }
    if (const PropertyList* keep_alive = list.find("KeepAlive")) {
        const bool* always = std::get_if<bool>(&keep_alive->content);
        const bool* after_success = keep_alive->find<bool>("SuccessfulExit");
        agent.restart_after_success = (always && *always) || (after_success && *after_success);
        agent.restart_after_failure = (always && *always) || (after_success && !*after_success);
    }
    agent.output = path_in(list, "StandardOutPath");
    agent.errors = path_in(list, "StandardErrorPath");
    return agent;
}

}  // namespace

bool is_label(std::string_view text) {
    return !text.empty() && text.front() != '.' && std::ranges::all_of(text, [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '.' ||
               c == '-' || c == '_';
    });
}

std::expected<LaunchAgent, std::string> LaunchAgent::read(const std::filesystem::path& property_list) {
    const auto text = base::read_text_file(property_list, kMaxPropertyListSize);
    auto agent = text ? parse(*text) : fail(text.error().message());
    if (!agent) return fail(property_list.string() + ": " + agent.error());
    return agent;
}

std::optional<std::filesystem::path> host_agent_file() {
    const auto state = base::state_folder();
    if (!state) return std::nullopt;
    return state->parent_path() / "Library/LaunchAgents/com.quillomar.host.plist";
}

}  // namespace quillomar::platform
