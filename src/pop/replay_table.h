#pragma once

#include <list>
#include <string>
#include <unordered_map>

#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// Detects repeated messages of hosts. Verify the signature first.
///
/// If the table is full, the host that has been silent for the longest time is removed, so that a flood of
/// new names can't lock out any host.
class ReplayTable {
 public:
    explicit ReplayTable(std::size_t capacity = 50'000) : capacity_(capacity) {}

    /// Returns an empty string if the message is new, otherwise the reason for the rejection.
    std::string_view check(const std::string& host_id, std::uint64_t nonce, std::uint64_t timestamp_us,
                           std::uint64_t now_us);

 private:
    struct LastMessage {
        std::string host_id;
        std::uint64_t nonce;
        std::uint64_t timestamp_us;
    };

    std::size_t capacity_;
    std::list<LastMessage> messages_;  // one per host, newest at the end
    std::unordered_map<std::string_view, std::list<LastMessage>::iterator, KeyedHash> by_host_;
};

}  // namespace quillomar::pop
