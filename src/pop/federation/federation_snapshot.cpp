#include "pop/federation/federation_snapshot.h"

#include <algorithm>

#include "pop/peer_log.h"

namespace quillomar::pop {
namespace {

constexpr Duration kBetweenRounds = 5s;
constexpr std::int64_t kHostsPerSecond = 1000;  // 100,000 hosts take less than the life of a record

}  // namespace

void FederationSnapshot::send(const base::UdpSocket& socket, const FedRegistry& registry,
                              std::span<const FederationPeer> peers, const std::string& region, Instant now) {
    if (due_.empty() && now >= next_round_) {
        const auto hosts = registry.hosts_of(region);
        due_.assign(hosts.begin(), hosts.end());
        next_round_ = now + kBetweenRounds;
    }
    const Duration since = std::clamp<Duration>(now - sent_.value_or(now - 1s), 0s, 1s);
    const auto most = static_cast<std::size_t>(kHostsPerSecond * since / 1s);
    if (due_.empty() || most == 0) return;
    sent_ = now;

    std::vector<std::string> lines;
    for (; !due_.empty() && lines.size() < most; due_.pop_front()) {
        const protocol::PeerRecord* record = registry.get(due_.front());
        if (record != nullptr && record->pop_region == region)
            lines.push_back(encode_federation_delta(*record));
    }
    const std::vector<ByteView> datagrams = [&] {
        std::vector<ByteView> views;
        for (const std::string& line : lines) views.push_back(bytes_of(line));
        return views;
    }();
    for (const FederationPeer& peer : peers) {
        if (auto sent = socket.send_all_to(datagrams, peer.address); !sent) {
            refused_log.line("send federation snapshot to {}: {}\n", peer.address.text(),
                             sent.error().message());
        }
    }
}

}  // namespace quillomar::pop
