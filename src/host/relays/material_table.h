#pragma once

#include <map>
#include <memory>

#include "base/guarded.h"
#include "protocol/relay/admission_material.h"

namespace quillomar::host {

/// The account's word for this host, as relays are shown it.
struct HeldMaterial {
    protocol::AdmissionMaterial content;
    crypto::Hash digest{};
    std::uint64_t expires_at_ms = 0;  ///< 0 when it can't be read

    explicit HeldMaterial(protocol::AdmissionMaterial material);
    /// Relays want some time for it.
    bool is_fresh(std::uint64_t now_ms) const;
};

/// The newest admission material, and which relay has it already. The registrations fill it, the TCP attaches
/// push it; any thread may call it.
class MaterialTable {
 public:
    using Material = std::shared_ptr<const HeldMaterial>;

    /// Nothing withdraws what was there.
    void set(Material material);

    /// What a registration names; zeros when the relay doesn't have the newest, or not for much longer.
    crypto::Hash acknowledged_digest(const std::string& region, std::uint64_t now_ms) const;
    /// The relay hangs up on the host at once, as it does when it was restarted and knows nobody any more.
    void turned_away(const std::string& region, Instant now);
    /// The host was at home there: when the relay turns it away next, that is news.
    void let_in(const std::string& region);
    /// True once after that, and after the relay has taken new material: it wants a registration at once.
    bool take_reregistration(const std::string& region);
    /// The relay says that it doesn't have this after all.
    void forget_acknowledged(const std::string& region, const crypto::Hash& digest);

    /// The relay has answered a registration. Before that it would turn every push away.
    void registered(const std::string& region);
    /// What the relay should be given now, if anything.
    Material pushable(const std::string& region, Instant now, std::uint64_t now_ms) const;
    /// The same; from then on the relay isn't given anything for 10 seconds.
    Material begin_push(const std::string& region, Instant now, std::uint64_t now_ms);
    /// What a relay gets that was told of `announced`: there may be newer by now, or nothing to push any
    /// more.
    Material choose_push(const std::string& region, const Material& announced, std::uint64_t now_ms) const;

    enum class Acknowledged { New, Again, Refused, RefusedAgain, Unknown };
    Acknowledged acknowledge(const std::string& region, const protocol::AdmissionMaterialAck& ack,
                             Instant now);

    /// Material that came with too little life left is counted for each relay.
    void count_stale(const std::string& region);
    std::uint64_t stale_fetches(const std::string& region) const;

 private:
    struct Relay {
        bool registered = false;
        std::optional<crypto::Hash> acknowledged = {};
        bool reregister = false;
        std::optional<Instant> turned_away = {};
        std::optional<Instant> last_push = {};
        std::optional<Instant> refused_until = {};
        std::uint64_t stale_fetches = 0;
    };
    struct Table {
        Material newest;
        std::map<std::string, Relay> relays;

        Material pushable(const std::string& region, Instant now, std::uint64_t now_ms) const;
        const Relay* find(const std::string& region) const;
        bool has(const std::string& region, const crypto::Hash& digest) const;
    };
    base::Guarded<Table> table_;
};

}  // namespace quillomar::host
