#include <csignal>
#include <string>
#include <vector>

#include "pop/server/command_line.h"

int main(int count, char** values) {
    std::signal(SIGPIPE, SIG_IGN);  // the relay must survive closed connections and log readers
    return quillomar::pop::run_command_line(std::vector<std::string>(values + 1, values + count));
}
