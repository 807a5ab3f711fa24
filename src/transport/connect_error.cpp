#include "transport/connect_error.h"

#include <fmt/format.h>

namespace quillomar::transport {

using namespace connect_error;

namespace {

std::string text(const Io& e) { return "io: " + e.error.message(); }
std::string text(const PopSelector& e) { return "pop selector: " + e.error; }
std::string text(const Rendezvous& e) { return "rendezvous: " + e.text; }
std::string text(const Protocol& e) { return fmt::format("protocol: {}", e.text); }
std::string text(const HostKeyExposureUpgradeRequired&) {
    return "host_key_exposure_upgrade_required: this host runs a version that transmits a session key in the "
           "clear; upgrade the host. If the host is already up to date, a network device may be altering the connection — do not downgrade the client";
}
std::string text(const connect_error::Session& e) { return "session: " + base::debug(e.error); }
std::string text(const Crypto& e) { return "crypto: " + e.text; }
std::string text(const Video& e) { return "video: " + e.text; }
std::string text(const ProtocolDetail& e) { return "protocol: " + e.text; }
std::string text(const HostAuthorizationDenied&) { return "authorization denied: host_authorization_denied"; }
std::string text(const CustodySignFailed& e) {
    return fmt::format("crypto: {}: controller custody sign failed: {}", e.context, base::debug(e.error));
}
std::string text(const HostBelowVersionFloor& e) {
    return fmt::format(
        "host_below_version_floor: the remote host's Quillomar version is {} ({}); upgrade the host to {} or "
        "later",
        e.observed.value_or("unknown"), e.report_status, e.required);
}

}  // namespace

std::string message(const ConnectError& error) {
    return std::visit([](const auto& kind) { return text(kind); }, error);
}

bool is_timeout(const ConnectError& error) {
    const auto* io = std::get_if<Io>(&error);
    return io && io->error.is_timeout();
}

}  // namespace quillomar::transport
