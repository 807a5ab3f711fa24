#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/socket_address.h"
#include "protocol/relay/pop_directory.h"

namespace quillomar::host {

/// A relay that the host registers with.
struct PopEntry {
    std::string name;                ///< region
    std::string address;             ///< host name and port, to which registrations are sent
    base::SocketAddress relay_addr;  ///< IP address and port, as used in signed messages
    std::optional<base::SocketAddress> relay_tcp_addr;
    std::vector<std::string> capabilities;
    std::optional<crypto::Ed25519PublicKey> key;  ///< without it, all messages from the relay are rejected

    bool can(std::string_view capability) const;
    /// Returns the name for log lines.
    std::string lower_case_name() const;
};

/// Returns the enabled relays in the directory's order.
std::vector<PopEntry> pop_endpoints_from_directory(const protocol::PopDirectoryPayload& directory);

std::vector<PopEntry> filter_pops_by_region(const std::vector<PopEntry>& pops, std::string_view region);

/// Checks that a message was created within 300 seconds of now. Returns the reason for rejecting it, or an
/// empty string if it is valid.
std::string_view check_message_time(std::uint64_t timestamp_us, std::uint64_t now_us);

}  // namespace quillomar::host
