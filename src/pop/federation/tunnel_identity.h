#pragma once

#include <openssl/types.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/socket_address.h"

/// The identity of a relay in the tunnels between regions, and the relays that it trusts: exactly one
/// certificate per region, compared byte by byte. Authorities, names and dates are ignored.
namespace quillomar::pop {

/// The relay of another region.
struct PinnedPeer {
    std::string region;
    Bytes certificate;  ///< DER
    base::SocketAddress address;
};

struct TunnelIdentity {
    std::vector<Bytes> certificate_chain;  ///< DER format, the relay's own certificate first
    std::shared_ptr<EVP_PKEY> private_key;
    std::vector<PinnedPeer> pinned_peers;  ///< regions, certificates and IP addresses are unique
};

/// Parses the certificate chain and the private key (PKCS#8; if there are several keys, the last one is
/// used), both in PEM format. Returns std::nullopt if one of them is invalid, or if two peers can't be
/// distinguished.
std::optional<TunnelIdentity> load_tunnel_identity(std::string_view certificate_pem, std::string_view key_pem,
                                                   std::vector<PinnedPeer> pinned_peers);

/// Returns a peer with the last certificate in a PEM file, or std::nullopt if there is none.
std::optional<PinnedPeer> load_pinned_certificate(std::string region, std::string_view pem,
                                                  const base::SocketAddress& address);

}  // namespace quillomar::pop
