#include <fmt/format.h>

#include <algorithm>
#include <csignal>
#include <string>
#include <vector>

#include "base/utf8.h"
#include "host/daemon/command_line.h"

int main(int count, char** values) {
    std::signal(SIGPIPE, SIG_IGN);  // keep running if the process that reads the log exits
    const std::vector<std::string> arguments(values + 1, values + count);
    if (!std::all_of(arguments.begin(), arguments.end(),
                     [](std::string_view argument) { return quillomar::base::is_utf8(argument); })) {
        fmt::print(stderr, "quillomar-host: arguments must be UTF-8\n");
        return 2;
    }
    return quillomar::host::run_command_line(arguments);
}
