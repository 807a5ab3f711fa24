#pragma once

#include <memory>
#include <optional>
#include <unordered_map>

#include "base/guarded.h"
#include "pop/attach_regime.h"
#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// The rules for a host's TCP connections. They result from its registration.
struct HostBinding {
    crypto::Ed25519PublicKey host_key{};
    std::shared_ptr<const AttachRegime> regime;
    std::uint64_t generation = 0;            ///< increases with every registration
    std::uint64_t authorization_serial = 0;  ///< increases only when a host becomes authorized

    bool published() const { return std::holds_alternative<AdmittedSnapshot>(*regime); }
};

/// The hosts that may connect over TCP, by connection id. Updated by registrations, and read by the threads
/// of the TCP relay and of the federation. Thread-safe.
class HostBindings {
 public:
    void bind(std::uint64_t connection_id, const crypto::Ed25519PublicKey& host_key, AttachRegime regime);
    /// Adds a host that isn't admitted yet. Doesn't change an existing regime. Returns true if there was
    /// none.
    bool bind_rendezvous_only(std::uint64_t connection_id, const crypto::Ed25519PublicKey& host_key);
    void remove(std::uint64_t connection_id);

    std::optional<HostBinding> find(std::uint64_t connection_id) const;
    bool published(std::uint64_t connection_id) const;

 private:
    struct Table {
        std::unordered_map<std::uint64_t, HostBinding, KeyedHash> hosts;
        std::uint64_t generations = 0;
        std::uint64_t authorizations = 0;

        void bind(std::uint64_t connection_id, const crypto::Ed25519PublicKey& host_key,
                  std::shared_ptr<const AttachRegime> regime);
    };

    base::Guarded<Table> table_;
};

}  // namespace quillomar::pop
