// An account service for a deployment on this machine alone.
//
//     quillomar-account-service PORT [EMAIL:PASSWORD[:totp] [host=KEYFILE|controller=KEYFILE]...]... [relay]
//
// It says where it is, then for each person the id, or the secret of the second factor if there is one. A
// host belongs to the person before it and trusts that person's controllers; it gets a line with the settings
// for its environment, and so does a relay. A key that is missing is made. The service ends with its input.

#include <fmt/format.h>

#include <cstdio>
#include <iostream>

#include "account_service.h"
#include "base/words.h"
#include "pop/admission/testing/trust_reader_service.h"
#include "transport/identity.h"

namespace quillomar::testing {
namespace {

int run(int count, char** arguments) {
    const auto port = count > 1 ? base::parse_u64(arguments[1]) : std::nullopt;
    if (!port || *port > 65535) {
        fmt::print(stderr,
                   "usage: {} PORT [EMAIL:PASSWORD[:totp] [host=KEYFILE|controller=KEYFILE]...]... [relay]\n",
                   arguments[0]);
        return 2;
    }
    AccountService service(static_cast<std::uint16_t>(*port));
    const TrustReaderService reader(KeyHolder(AccountService::kSigner));
    const auto print_settings = [](const std::map<std::string, std::string>& settings) {
        for (const auto& [name, value] : settings) fmt::print("{}={} ", name, value);
        fmt::print("\n");
    };
    fmt::print("{}\n", service.url());
    std::string email;
    std::vector<crypto::Ed25519PublicKey> trusted;
    for (int i = 2; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "relay") {
            print_settings(reader.settings());
            continue;
        }
        const bool is_host = argument.starts_with("host=");
        if (is_host || argument.starts_with("controller=")) {
            const auto device =
                transport::DeviceIdentity::load_or_generate(argument.substr(argument.find('=') + 1));
            if (!device) {
                fmt::print(stderr, "{}: {}\n", argument, transport::message(device.error()));
                return 1;
            }
            if (is_host) print_settings(service.add_host(email, device->public_key));
            trusted.push_back(device->public_key);  // hosts believe no account that trusts nobody
            service.trust(email, trusted);
            continue;
        }
        const std::size_t colon = std::min(argument.find(':'), argument.size());
        email = argument.substr(0, colon);
        trusted.clear();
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
    return 0;
}

}  // namespace
}  // namespace quillomar::testing

int main(int count, char** arguments) { return quillomar::testing::run(count, arguments); }
