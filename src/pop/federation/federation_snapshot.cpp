#include "pop/federation/federation_snapshot.h"

#include "pop/request_logs.h"

namespace quillomar::pop {
namespace {

constexpr std::size_t kMaxLinesAtOnce = 1000;  // 100,000 hosts take less time than the lifetime of a record

}  // namespace

void FederationSnapshot::add(std::uint64_t connection_id) {
    if (hosts_.insert(connection_id).second) new_hosts_.push_back(connection_id);
}

void FederationSnapshot::send(const base::UdpSocket& socket, const FedRegistry& registry,
                              std::span<const FederationPeer> peers) {
    const std::vector<std::string> lines = next_lines(registry);
    std::vector<ByteView> datagrams;
    datagrams.reserve(lines.size());
    for (const std::string& line : lines) datagrams.push_back(bytes_of(line));
    for (const FederationPeer& peer : peers) {
        if (auto sent = socket.send_all_to(datagrams, peer.address); !sent) {
            refused_log.line("send federation snapshot to {}: {}\n", peer.address.text(),
                             sent.error().message());
        }
    }
}

std::vector<std::string> FederationSnapshot::next_lines(const FedRegistry& registry) {
    std::vector<std::string> lines;
    const auto add_line = [&](std::uint64_t connection_id) {
        const protocol::PeerRecord* record = registry.get(connection_id);
        const bool is_here = record != nullptr && record->pop_region == region_;
        if (is_here) lines.push_back(encode_federation_delta(*record));
        return is_here;
    };
    for (std::uint64_t host : std::exchange(new_hosts_, {})) add_line(host);

    auto host = hosts_.upper_bound(last_sent_);
    for (std::size_t left = hosts_.size(); left > 0 && lines.size() < kMaxLinesAtOnce; --left) {
        if (host == hosts_.end()) host = hosts_.begin();
        last_sent_ = *host;
        host = add_line(*host) ? std::next(host) : hosts_.erase(host);
    }
    return lines;
}

}  // namespace quillomar::pop
