#pragma once

#include <map>
#include <memory>

#include "base/guarded.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::host {

/// The documents with which the account authorizes this host, as they are sent to relays.
struct AdmissionDocuments {
    protocol::AdmissionMaterial content;
    crypto::Hash digest{};
    std::uint64_t expires_at_ms = 0;  ///< 0 if the documents contain no valid expiry time

    explicit AdmissionDocuments(protocol::AdmissionMaterial material);
    /// Returns true if the material is valid for at least 15 more seconds, as relays require.
    bool is_fresh(std::uint64_t now_ms) const;
};

/// Stores the newest admission material, and which relays have received it. The registrations update it, and
/// the TCP connections send it to relays. Thread-safe.
class AdmissionMaterialTable {
 public:
    using Material = std::shared_ptr<const AdmissionDocuments>;

    /// Replaces the material. Pass nullptr if there is no valid material.
    void set(Material material);

    /// Returns the digest for a registration. It is all zeros if the relay doesn't have the newest material,
    /// or if that expires soon.
    crypto::Hash acknowledged_digest(const std::string& region, std::uint64_t now_ms) const;
    /// Call if the relay has closed a connection immediately. It has probably been restarted and no longer
    /// knows this host, so the host registers again. Repeated calls within 20 seconds are ignored.
    void on_connection_rejected(const std::string& region, Instant now);
    /// Call after a connection has lasted for a while. The next call of on_connection_rejected() is not
    /// ignored then.
    void on_connection_accepted(const std::string& region);
    /// Returns true if the relay needs a new registration now: after on_connection_rejected(), or after it
    /// has accepted new material. Resets that state.
    bool take_reregistration(const std::string& region);
    /// Call if the relay reports that it doesn't have this material, although it had acknowledged it.
    void forget_acknowledged(const std::string& region, const crypto::Hash& digest);

    /// Call if the relay has answered a registration. Before that, it would reject the material.
    void registered(const std::string& region);
    /// Returns the material that should be sent to the relay now, or nullptr.
    Material material_to_push(const std::string& region, Instant now, std::uint64_t now_ms) const;
    /// Like material_to_push(), but also records the attempt. Nothing more is sent to the relay for the next
    /// 10 seconds.
    Material begin_push(const std::string& region, Instant now, std::uint64_t now_ms);
    /// Returns the material to send after `announced` has been announced to the relay: the newest, or
    /// `announced` itself. Returns nullptr if the relay has both or they expire too soon.
    Material choose_push(const std::string& region, const Material& announced, std::uint64_t now_ms) const;

    enum class Acknowledged { New, Again, Refused, RefusedAgain, Unknown };
    Acknowledged acknowledge(const std::string& region, const protocol::AdmissionMaterialAck& ack,
                             Instant now);

    /// Returns true if the relay has accepted material within the last minute. The next push is then routine
    /// and isn't logged, because hosts renew their material every 20 seconds.
    bool is_next_push_routine(const std::string& region, Instant now) const;

    /// Counts material that already expired too soon when it was fetched.
    void count_stale(const std::string& region);
    std::uint64_t stale_fetches(const std::string& region) const;

 private:
    struct Relay {
        bool registered = false;
        std::optional<crypto::Hash> acknowledged = {};
        std::optional<Instant> accepted_at = {};
        bool reregister = false;
        std::optional<Instant> rejected_at = {};
        std::optional<Instant> last_push = {};
        std::optional<Instant> refused_until = {};
        std::uint64_t stale_fetches = 0;
    };
    struct Table {
        Material newest;
        std::map<std::string, Relay> relays;

        Material material_to_push(const std::string& region, Instant now, std::uint64_t now_ms) const;
        const Relay* find(const std::string& region) const;
        bool has(const std::string& region, const crypto::Hash& digest) const;
    };
    base::Guarded<Table> table_;
};

}  // namespace quillomar::host
