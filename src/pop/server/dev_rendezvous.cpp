/*
 * Implements a small UDP server that looks up host IDs in a fixed table. parse() turns the
 * arguments into the bind address, the region and the table, or returns an error text. run() binds
 * the socket and then repeats receive, answer() and send in one thread. answer() depends only on
 * the parsed fields, so it also works without a socket.
 */
#include "pop/server/dev_rendezvous.h"

#include <fmt/format.h>

#include <vector>

#include "base/udp_socket.h"
#include "protocol/relay/rendezvous_request.h"

namespace quillomar::pop {
namespace {

constexpr const char* kBadAddress = "invalid socket address syntax";
constexpr std::size_t kMaxRequestSize = 512;

}  // namespace

std::expected<DevRendezvous, std::string> DevRendezvous::parse(std::span<const std::string> arguments) {
    std::string bind = "0.0.0.0:21234";
    std::vector<std::string> mappings;
    DevRendezvous parsed;
    parsed.region = "DEV";
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const bool has_value = i + 1 < arguments.size();
        if (arguments[i] == "--host") {
            // An option at the end without a value is ignored, so a lone --host leads to the error
            // about the missing mapping. Otherwise the next argument is taken as the value, even
            // if it starts with two dashes.
            if (has_value) mappings.push_back(arguments[++i]);
        } else if (arguments[i] == "--region") {
            if (has_value) parsed.region = arguments[++i];
        } else if (!arguments[i].starts_with("--")) {
            // Unknown options are skipped alone: in "--new x", x becomes the bind address. If
            // there are several, the last one wins.
            bind = arguments[i];
        }
    }
    const auto address = base::SocketAddress::parse(bind);
    if (!address) return fail(fmt::format("bad bind addr: {}", kBadAddress));
    parsed.bind = *address;
    for (const std::string& mapping : mappings) {
        const std::size_t equals = mapping.find('=');
        if (equals == std::string::npos) {
            return fail(fmt::format("bad --host mapping {}; expected HOST_ID=ADDR", mapping));
        }
        const std::string host_id = mapping.substr(0, equals);
        const auto host = base::SocketAddress::parse(mapping.substr(equals + 1));
        if (!host) return fail(fmt::format("bad --host addr for {}: {}", host_id, kBadAddress));
        // A repeated ID replaces the earlier address.
        parsed.hosts[host_id] = *host;
    }
    if (parsed.hosts.empty()) {
        return fail(std::string("rendezvous requires at least one --host HOST_ID=ADDR mapping"));
    }
    return parsed;
}

std::string DevRendezvous::answer(ByteView datagram) const {
    const auto request = protocol::parse_rv1_request(datagram);
    if (!request) return "ZQ-RV1 ERROR reason=bad_request\n";
    const auto host = hosts.find(request->host_id);
    if (host == hosts.end()) return "ZQ-RV1 ERROR reason=unknown_host\n";
    return fmt::format("ZQ-RV1 RELAY addr={} region={}\n", host->second.text(), region);
}

std::string DevRendezvous::run() const {
    const auto socket = base::UdpSocket::bind(bind);
    if (!socket) return "bind: " + socket.error().message();
    const auto local = socket->local_address();
    if (!local) return "local_addr: " + local.error().message();
    fmt::print(stderr,
               "quillomar-pop-server dev rendezvous listening on {} region={} hosts={} (dev only; not "
               "production rendezvous)\n",
               local->text(), region, hosts.size());
    Bytes buffer(kMaxRequestSize);
    while (true) {
        const auto received = socket->receive_from(buffer);
        if (!received) return "recv_from: " + received.error().message();
        // The buffer is reused, so the view must end at the received size, or remains of a longer
        // datagram would be parsed too.
        const std::string reply = answer(ByteView(buffer).first(received->size));
        const auto sent = socket->send_to(bytes_of(reply), received->source);
        // Only a failure to send a relay address ends the server. If an error reply can't be sent,
        // the loop goes on.
        if (!sent && reply.starts_with("ZQ-RV1 RELAY")) return "send_to: " + sent.error().message();
    }
}

}  // namespace quillomar::pop
