#include <fmt/format.h>

#include <iostream>

#include "json_calls.h"

/// Calls the client library from the command line: quillomar-bridge CALL [JSON]. Without arguments, reads
/// calls from standard input, one per line, and makes them in one process. Prints each answer as a line of
/// JSON.
int main(int count, char** words) {
    using quillomar::testing::JsonCalls;
    JsonCalls calls;
    const auto make = [&](const std::string& line) {
        const auto answer = calls.make(line);
        fmt::print("{}\n", answer ? *answer : "failed: " + answer.error());
        std::fflush(stdout);
        return answer.has_value();
    };
    if (count > 1) return make(fmt::format("{} {}", words[1], count > 2 ? words[2] : "{}")) ? 0 : 1;
    bool all_made = true;
    for (std::string line; std::getline(std::cin, line);) {
        if (!line.empty()) all_made = make(line) && all_made;
    }
    return all_made ? 0 : 1;
}
