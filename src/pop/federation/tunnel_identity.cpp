#include "pop/federation/tunnel_identity.h"

#include <openssl/err.h>
#include <openssl/pem.h>
#include <openssl/x509.h>

#include <algorithm>

#include "crypto/secret_buffer.h"
#include "pop/federation/openssl_owner.h"

namespace quillomar::pop {
namespace {

struct PemBlock {
    std::string label;
    crypto::SecretBuffer der;  // wiped after use, because it may contain a key
};

/// Returns the blocks of a PEM file in order, or std::nullopt if one of them is invalid.
std::optional<std::vector<PemBlock>> read_pem(std::string_view text) {
    Owner<BIO, BIO_free> in(BIO_new_mem_buf(text.data(), static_cast<int>(text.size())));
    std::vector<PemBlock> blocks;
    char* label = nullptr;
    char* header = nullptr;
    unsigned char* data = nullptr;
    long length = 0;
    ERR_clear_error();
    while (PEM_read_bio(in.get(), &label, &header, &data, &length) == 1) {
        blocks.push_back({label, crypto::SecretBuffer(data, data + length)});
        OPENSSL_free(label);
        OPENSSL_free(header);
        OPENSSL_clear_free(data, static_cast<std::size_t>(length));
    }
    if (ERR_GET_REASON(ERR_peek_last_error()) != PEM_R_NO_START_LINE) return std::nullopt;
    return blocks;
}

std::vector<Bytes> certificates_of(const std::vector<PemBlock>& blocks) {
    std::vector<Bytes> certificates;
    for (const PemBlock& block : blocks) {
        if (block.label == PEM_STRING_X509) certificates.push_back(to_bytes(block.der));
    }
    return certificates;
}

std::shared_ptr<EVP_PKEY> last_private_key_of(const std::vector<PemBlock>& blocks) {
    auto last = std::find_if(blocks.rbegin(), blocks.rend(),
                             [](const PemBlock& block) { return block.label == PEM_STRING_PKCS8INF; });
    if (last == blocks.rend()) return nullptr;
    const unsigned char* in = last->der.data();
    Owner<PKCS8_PRIV_KEY_INFO, PKCS8_PRIV_KEY_INFO_free> info(
        d2i_PKCS8_PRIV_KEY_INFO(nullptr, &in, static_cast<long>(last->der.size())));
    return {info ? EVP_PKCS82PKEY(info.get()) : nullptr, EVP_PKEY_free};
}

bool check_pinned_peers_unique(const std::vector<PinnedPeer>& peers) {
    auto alike = [](const PinnedPeer& a, const PinnedPeer& b) {
        return a.region == b.region || a.certificate == b.certificate ||
               a.address.ip.unmapped() == b.address.ip.unmapped();
    };
    for (auto peer = peers.begin(); peer != peers.end(); ++peer) {
        if (std::any_of(peer + 1, peers.end(), [&](const PinnedPeer& other) { return alike(*peer, other); }))
            return false;
    }
    return true;
}

}  // namespace

std::optional<TunnelIdentity> load_tunnel_identity(std::string_view certificate_pem, std::string_view key_pem,
                                                   std::vector<PinnedPeer> pinned_peers) {
    auto chain = read_pem(certificate_pem);
    auto keys = read_pem(key_pem);
    if (!chain || !keys) return std::nullopt;
    TunnelIdentity identity{certificates_of(*chain), last_private_key_of(*keys), std::move(pinned_peers)};
    if (identity.certificate_chain.empty() || !identity.private_key) return std::nullopt;
    auto certificate = parse_certificate(identity.certificate_chain.front());
    if (!certificate || X509_check_private_key(certificate.get(), identity.private_key.get()) != 1)
        return std::nullopt;
    if (!check_pinned_peers_unique(identity.pinned_peers)) return std::nullopt;
    return identity;
}

std::optional<PinnedPeer> load_pinned_certificate(std::string region, std::string_view pem,
                                                  const base::SocketAddress& address) {
    auto blocks = read_pem(pem);
    if (!blocks) return std::nullopt;
    std::vector<Bytes> certificates = certificates_of(*blocks);
    if (certificates.empty()) return std::nullopt;
    return PinnedPeer{std::move(region), std::move(certificates.back()), address};
}

}  // namespace quillomar::pop
