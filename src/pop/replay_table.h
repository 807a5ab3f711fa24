#pragma once

#include <list>
#include <string>
#include <unordered_map>

#include "pop/keyed_hash.h"

namespace quillomar::pop {

/// Signed messages count for 300 seconds before and after their time, in microseconds of the wall clock.
constexpr std::uint64_t kMessageLifetimeUs = 300'000'000;

/// Refuses what a host signed when it has come before. Check the signature first.
///
/// The host that was silent for the longest time makes room for a new one, so that a flood of new names keeps
/// nobody out.
class ReplayTable {
 public:
    explicit ReplayTable(std::size_t capacity = 50'000) : capacity_(capacity) {}

    /// Empty when the message is new; else why it isn't.
    std::string_view check(const std::string& host_id, std::uint64_t nonce, std::uint64_t timestamp_us,
                           std::uint64_t now_us);

 private:
    struct Last {
        std::string host_id;
        std::uint64_t nonce;
        std::uint64_t timestamp_us;
    };

    std::size_t capacity_;
    std::list<Last> last_;  // who was heard last comes last
    std::unordered_map<std::string_view, std::list<Last>::iterator, KeyedHash> by_host_;
};

}  // namespace quillomar::pop
