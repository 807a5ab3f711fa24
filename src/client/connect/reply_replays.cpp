#include "client/connect/reply_replays.h"

#include "base/make_leaked.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::client {

RendezvousReplyReplays& RendezvousReplyReplays::instance() {
    static auto& replays = base::make_leaked<RendezvousReplyReplays>();
    return replays;
}

Outcome<std::string> RendezvousReplyReplays::record(const crypto::Ed25519PublicKey& relay,
                                                    const std::string& host_id, std::uint64_t connection_id,
                                                    std::uint64_t timestamp_us) {
    return newest_.change([&](Newest& newest) -> Outcome<std::string> {
        const auto known = newest.find({relay, host_id, connection_id});
        if (known != newest.end()) {
            if (known->second >= timestamp_us) return fail(std::string("replayed ZQ-RV1 reply timestamp"));
            known->second = timestamp_us;
            return {};
        }
        if (newest.size() >= kMaxReplies) {
            std::erase_if(newest, [&](const auto& entry) {
                return timestamp_us > protocol::kMessageLifetimeUs &&
                       entry.second < timestamp_us - protocol::kMessageLifetimeUs;
            });
        }
        if (newest.size() >= kMaxReplies) return fail(std::string("ZQ-RV1 reply replay cache full"));
        newest.emplace(std::tuple(relay, host_id, connection_id), timestamp_us);
        return {};
    });
}

}  // namespace quillomar::client
