// An account service for a deployment on this machine alone.
//
//     quillomar-account-service PORT [EMAIL:PASSWORD[:totp] [host=KEYFILE]...]...
//
// It says where it is, then for each person the id, or the secret of the second factor if there is one. A
// host belongs to the person before it; it gets a line with the settings for its environment. The service
// ends with its input.

#include <fmt/format.h>

#include <cstdio>
#include <iostream>

#include "account_service.h"
#include "base/words.h"
#include "transport/identity.h"

int main(int count, char** arguments) {
    namespace base = quillomar::base;
    namespace transport = quillomar::transport;
    const auto port = count > 1 ? base::parse_u64(arguments[1]) : std::nullopt;
    if (!port || *port > 65535) {
        fmt::print(stderr, "usage: {} PORT [EMAIL:PASSWORD[:totp] [host=KEYFILE]...]...\n", arguments[0]);
        return 2;
    }
    quillomar::testing::AccountService service(static_cast<std::uint16_t>(*port));
    fmt::print("{}\n", service.url());
    std::string email;
    for (int i = 2; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument.starts_with("host=")) {
            const auto host = transport::DeviceIdentity::load(argument.substr(5));
            if (!host) {
                fmt::print(stderr, "{}: {}\n", argument, transport::message(host.error()));
                return 1;
            }
            for (const auto& [name, value] : service.add_host(email, host->public_key))
                fmt::print("{}={} ", name, value);
            fmt::print("\n");
            service.trust(email, {host->public_key});  // hosts believe no account that trusts nobody
            continue;
        }
        const std::size_t colon = std::min(argument.find(':'), argument.size());
        email = argument.substr(0, colon);
        std::string password = argument.substr(std::min(colon + 1, argument.size()));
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
