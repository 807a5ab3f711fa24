// An account service for a deployment on this machine alone.
//
//     quillomar-account-service PORT [EMAIL:PASSWORD[:totp]]...
//
// It says where it is, then for each person the id, and the secret of the second factor if there is one. It
// ends with its input.

#include <fmt/format.h>

#include <cstdio>
#include <iostream>

#include "account_service.h"
#include "base/words.h"

int main(int count, char** arguments) {
    namespace base = quillomar::base;
    const auto port = count > 1 ? base::parse_u64(arguments[1]) : std::nullopt;
    if (!port || *port > 65535) {
        fmt::print(stderr, "usage: {} PORT [EMAIL:PASSWORD[:totp]]...\n", arguments[0]);
        return 2;
    }
    quillomar::testing::AccountService service(static_cast<std::uint16_t>(*port));
    fmt::print("{}\n", service.url());
    for (int i = 2; i < count; ++i) {
        const std::string person = arguments[i];
        const std::size_t colon = std::min(person.find(':'), person.size());
        const std::string email = person.substr(0, colon);
        std::string password = person.substr(std::min(colon + 1, person.size()));
        if (password.ends_with(":totp")) {
            password.resize(password.size() - 5);
            fmt::print("{} totp={}\n", email, service.add_person_with_totp(email, password));
        } else {
            fmt::print("{} id={}\n", email, service.add_person(email, password));
        }
    }
    std::fflush(stdout);
    for (std::string line; std::getline(std::cin, line);) {
    }
}
