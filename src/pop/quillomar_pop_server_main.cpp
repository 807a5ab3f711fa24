#include <csignal>
#include <string>
#include <vector>

#include "pop/serve/command_line.h"

int main(int count, char** values) {
    std::signal(SIGPIPE, SIG_IGN);  // peers and readers of the log may go, the relay stays
    return quillomar::pop::run_command_line(std::vector<std::string>(values + 1, values + count));
}
