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
    std::string name;                ///< its region
    std::string address;             ///< host name and port, for registrations
    base::SocketAddress relay_addr;  ///< as the host signs it
    std::optional<base::SocketAddress> relay_tcp_addr;
    std::vector<std::string> capabilities;
    std::optional<crypto::Ed25519PublicKey> key;  ///< without it nothing that the relay says counts

    bool can(std::string_view capability) const;
    /// For log lines.
    std::string lower_case_name() const;
};

/// Those that are enabled, in the directory's order.
std::vector<PopEntry> pop_endpoints_from_directory(const protocol::PopDirectoryPayload& directory);

std::vector<PopEntry> filter_pops_by_region(const std::vector<PopEntry>& pops, std::string_view region);

/// True when this message says that it was made within 300 s of now. The text says what is wrong otherwise.
std::string_view check_message_time(std::uint64_t timestamp_us, std::uint64_t now_us);

}  // namespace quillomar::host
