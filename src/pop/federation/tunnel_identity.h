#pragma once

#include <openssl/types.h>

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/socket_address.h"

/// Who a relay is inside the tunnels between regions, and whom it trusts there: for each region one
/// certificate, byte for byte. No authority, name or date takes part in it.
namespace quillomar::pop {

/// The relay of another region.
struct PinnedPeer {
    std::string region;
    Bytes certificate;  ///< DER
    base::SocketAddress address;
};

struct TunnelIdentity {
    std::vector<Bytes> certificate_chain;  ///< DER, the relay's own certificate first
    std::shared_ptr<EVP_PKEY> private_key;
    std::vector<PinnedPeer> pinned_peers;  ///< no two of a region, a certificate or an IP address
};

/// From the PEM texts of the certificate chain and of the private key (PKCS#8, the last one counts). Nothing
/// when one of them can't be used, or when two peers can't be told apart.
std::optional<TunnelIdentity> load_tunnel_identity(std::string_view certificate_pem, std::string_view key_pem,
                                                   std::vector<PinnedPeer> pinned_peers);

/// Pins the last certificate of a PEM text; nothing when it has none.
std::optional<PinnedPeer> load_pinned_certificate(std::string region, std::string_view pem,
                                                  const base::SocketAddress& address);

}  // namespace quillomar::pop
