#include "pop/replay_table.h"

#include "protocol/relay/relay_fields.h"

namespace quillomar::pop {

std::string_view ReplayTable::check(const std::string& host_id, std::uint64_t nonce,
                                    std::uint64_t timestamp_us, std::uint64_t now_us) {
    if (now_us > timestamp_us && now_us - timestamp_us > protocol::kMessageLifetimeUs) {
        return "registration timestamp too old";
    }
    if (timestamp_us > now_us && timestamp_us - now_us > protocol::kMessageLifetimeUs) {
        return "registration timestamp in the future";
    }
    if (const auto known = by_host_.find(host_id); known != by_host_.end()) {
        LastMessage& last = *known->second;
        if (nonce <= last.nonce) return "registration nonce did not increase";
        if (timestamp_us < last.timestamp_us) return "registration timestamp regressed";
        last.nonce = nonce;
        last.timestamp_us = timestamp_us;
        messages_.splice(messages_.end(), messages_, known->second);
        return "";
    }
    if (messages_.size() >= capacity_) {
        by_host_.erase(messages_.front().host_id);
        messages_.pop_front();
    }
    messages_.push_back({host_id, nonce, timestamp_us});
    by_host_.emplace(messages_.back().host_id, std::prev(messages_.end()));
    return "";
}

}  // namespace quillomar::pop
