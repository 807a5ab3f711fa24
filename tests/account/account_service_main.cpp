// An account service for a deployment on this machine.
//
//     quillomar-account-service PORT [USER [host=KEYFILE|controller=KEYFILE]...]... [app] [relay]
//
// USER is EMAIL:PASSWORD, followed by ":totp" if the second factor is already set up, and by ":passkey" if
// the user can't sign in without a passkey. Hosts belong to the user before them, and controllers may control
// that user's hosts. Missing key files are created.
//
// The service prints its URL, the id or the second factor's secret of each user, and the environment
// variables for each host, for the app and for a relay. It exits when its input ends. Until then, it reads
// one command per line:
//
//     code EMAIL                     prints the six digits that this user's authenticator shows now
//     expire                         makes all access tokens expire, so that programs have to renew them
//     hang REQUESTS                  stops answering matching requests: hang POST /api/me/*
//     refuse STATUS ERROR REQUESTS   rejects them: refuse 409 quota_exceeded POST /api/me/device-grants
//     answer REQUESTS                answers them normally again

#include <fmt/format.h>

#include <cstdio>
#include <iostream>
#include <sstream>

#include "account_service.h"
#include "base/strings.h"
#include "pop/admission/testing/trust_reader_service.h"
#include "service_answers.h"
#include "transport/identity.h"

namespace quillomar::testing {
namespace {

void execute_command(AccountService& service, const std::string& line) {
    std::istringstream words(line);
    std::string command, error, rest;
    int status = 0;
    words >> command;
    if (command == "refuse") words >> status >> error;
    std::getline(words >> std::ws, rest);
    if (command == "code") fmt::print("{}\n", service.code(rest));
    if (command == "expire") service.expire_access_tokens();
    if (command == "hang") service.override_answer(rest, HttpServer::Answer{.never = true});
    if (command == "refuse") service.override_answer(rest, account::refusal(status, error));
    if (command == "answer") service.override_answer(rest, std::nullopt);
    std::fflush(stdout);
}

/// Removes `end` from the text. Returns false if the text doesn't end with it.
bool remove_suffix(std::string& text, std::string_view end) {
    const bool had_suffix = text.ends_with(end);
    if (had_suffix) text.resize(text.size() - end.size());
    return had_suffix;
}

int run(int count, char** arguments) {
    const auto port = count > 1 ? base::parse_u64(arguments[1]) : std::nullopt;
    if (!port || *port > 65535) {
        fmt::print(stderr, "usage: {} PORT [USER [host=KEYFILE|controller=KEYFILE]...]... [app] [relay]\n",
                   arguments[0]);
        return 2;
    }
    AccountService service(static_cast<std::uint16_t>(*port));
    if (*port != 0 && !service.url().ends_with(fmt::format(":{}", *port))) {
        fmt::print(stderr, "port {} isn't free\n", *port);
        return 1;
    }
    const TrustReaderService reader{KeyHolder(AccountService::kSigner),
                                    [&](const auto& host_id) { return service.account_number(host_id); }};
    const auto print_settings = [](const std::map<std::string, std::string>& settings) {
        for (const auto& [name, value] : settings) fmt::print("{}={} ", name, value);
        fmt::print("\n");
    };
    fmt::print("{}\n", service.url());
    std::string email;
    std::vector<crypto::Ed25519PublicKey> trusted;
    for (int i = 2; i < count; ++i) {
        const std::string argument = arguments[i];
        if (argument == "relay" || argument == "app") {
            print_settings(argument == "app" ? AccountService::app_settings() : reader.settings());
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
            if (is_host) {
                print_settings(service.add_host(email, device->public_key));
                continue;
            }
            trusted.push_back(device->public_key);
            service.trust(email, trusted);
            continue;
        }
        const std::size_t colon = std::min(argument.find(':'), argument.size());
        email = argument.substr(0, colon);
        trusted.clear();
        std::string password = argument.substr(std::min(colon + 1, argument.size()));
        const bool needs_passkey = remove_suffix(password, ":passkey");
        if (remove_suffix(password, ":totp")) {
            fmt::print("{} totp={}\n", email, service.add_user_with_totp(email, password));
        } else {
            fmt::print("{} id={}\n", email, service.add_user(email, password));
        }
        if (needs_passkey) service.require_passkey(email);
    }
    std::fflush(stdout);
    for (std::string line; std::getline(std::cin, line);) execute_command(service, line);
    return 0;
}

}  // namespace
}  // namespace quillomar::testing

int main(int count, char** arguments) { return quillomar::testing::run(count, arguments); }
