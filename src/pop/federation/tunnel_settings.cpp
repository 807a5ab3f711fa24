#include "pop/federation/tunnel_settings.h"

#include <fmt/format.h>

#include "base/environment.h"
#include "base/files.h"
#include "base/strings.h"
#include "crypto/secret_buffer.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::pop {
namespace {

constexpr const char* kCertificate = "QUILLOMAR_FED_TUNNEL_CERT";
constexpr const char* kKey = "QUILLOMAR_FED_TUNNEL_KEY";
constexpr const char* kListen = "QUILLOMAR_FED_TUNNEL_LISTEN";
constexpr const char* kPeerFolder = "QUILLOMAR_FED_TUNNEL_PEER_CERT_DIR";

constexpr std::size_t kMaxFileBytes = 1 << 20;

template <typename... Args>
std::nullopt_t warn(fmt::format_string<Args...> form, Args&&... args) {
    fmt::print(stderr, "WARN {}\n", fmt::format(form, std::forward<Args>(args)...));
    return std::nullopt;
}

std::optional<crypto::SecretBuffer> read_key(const std::string& path) {
    auto bytes = base::read_file(path, kMaxFileBytes);
    if (!bytes) return warn("cannot read tunnel key {}: {}", path, bytes.error().message());
    crypto::SecretBuffer key(bytes->begin(), bytes->end());
    sodium_memzero(bytes->data(), bytes->size());
    return key;
}

std::optional<PinnedPeer> read_pinned_peer(const std::string& folder, const FederationPeer& peer) {
    const std::string path = folder + "/" + peer.region + ".pem";
    const auto pem = base::read_file(path, kMaxFileBytes);
    if (!pem)
        return warn("cannot read peer cert {}: {}; skipping tunnel runtime", path, pem.error().message());
    auto pinned = load_pinned_certificate(peer.region, text_of(*pem), peer.address);
    if (!pinned) return warn("peer cert {} is not a valid PEM certificate; skipping tunnel runtime", path);
    return pinned;
}

}  // namespace

std::optional<TunnelSettings> read_tunnel_settings(std::span<const FederationPeer> peers) {
    std::map<std::string_view, std::string> values;
    for (const char* variable : {kCertificate, kKey, kListen, kPeerFolder}) {
        auto value = base::environment(variable);
        if (!value) return warn("federated tunnel enabled but {} unset; skipping tunnel runtime", variable);
        values[variable] = *std::move(value);
    }
    const std::string& listen_text = values[kListen];
    const auto listen = base::SocketAddress::parse(listen_text);
    if (!listen) {
        return warn("{}={} not a SocketAddr (invalid socket address); skipping tunnel runtime", kListen,
                    listen_text);
    }
    const std::string& certificate_path = values[kCertificate];
    const auto certificate = base::read_file(certificate_path, kMaxFileBytes);
    if (!certificate)
        return warn("cannot read tunnel cert {}: {}", certificate_path, certificate.error().message());
    const auto key = read_key(values[kKey]);
    if (!key) return std::nullopt;

    std::vector<PinnedPeer> pinned;
    for (const FederationPeer& peer : peers) {
        auto certificate_of_peer = read_pinned_peer(values[kPeerFolder], peer);
        if (!certificate_of_peer) return std::nullopt;
        pinned.push_back(*std::move(certificate_of_peer));
    }
    auto identity = load_tunnel_identity(text_of(*certificate), text_of(*key), std::move(pinned));
    if (!identity) return warn("tunnel identity (cert/key/allowlist) invalid; skipping tunnel runtime");
    return TunnelSettings{*listen, *std::move(identity)};
}

std::map<std::string, crypto::Ed25519PublicKey> load_pinned_home_status_keys(
    std::span<const FederationPeer> peers) {
    std::map<std::string, crypto::Ed25519PublicKey> keys;
    const std::string folder = base::environment(kPeerFolder).value_or("");
    for (const FederationPeer& peer : peers) {
        const auto text = base::read_text_file(folder + "/" + peer.region + ".fedpub", kMaxFileBytes);
        if (!text) {
            fmt::print(
                stderr,
                "INFO fed-home-status: no pinned key for {} (its status is rejected until provisioned)\n",
                peer.region);
            continue;
        }
        if (auto key = protocol::decode_hex_exactly<32>(base::trim(*text))) {
            keys.emplace(peer.region, *key);
        } else {
            warn("fed-home-status pinned key {}.fedpub invalid: {}", peer.region, key.error());
        }
    }
    return keys;
}

}  // namespace quillomar::pop
