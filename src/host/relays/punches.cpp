#include "host/relays/punches.h"

#include <fmt/format.h>

#include <algorithm>

#include "protocol/relay/relay_texts.h"

namespace quillomar::host {
namespace {

constexpr Duration kBurstLength = 20s;
constexpr Duration kFirstPause = 20ms;
constexpr Duration kMaxPause = 200ms;
constexpr std::size_t kMaxBursts = 8;
constexpr std::size_t kMaxPerMinute = 32;

/// Unlike is_public_ip(), this accepts the shared addresses of carrier networks, because hole punching works
/// there.
bool is_global_routable(const base::SocketAddress& address) {
    const base::IpAddress& ip = address.ip;
    const ByteView bytes = ip.octets();
    if (address.port == 0 || ip.is_unspecified() || ip.is_loopback() || ip.is_multicast()) return false;
    const auto starts = [&](std::initializer_list<std::uint8_t> prefix) {
        return std::equal(prefix.begin(), prefix.end(), bytes.begin());
    };
    if (ip.is_v6()) {
        return (bytes[0] & 0xFE) != 0xFC && !(bytes[0] == 0xFE && (bytes[1] & 0xC0) == 0x80) &&
               !starts({0x20, 0x01, 0x0D, 0xB8});
    }
    return bytes[0] != 0 && bytes[0] != 10 && bytes[0] < 240 && !starts({169, 254}) && !starts({192, 168}) &&
           !(bytes[0] == 172 && (bytes[1] & 0xF0) == 16) && !starts({192, 0, 2}) && !starts({198, 51, 100}) &&
           !starts({203, 0, 113});
}

}  // namespace

std::expected<base::SocketAddress, std::string> check_punch_frame(const protocol::Frame& frame,
                                                                  std::uint64_t connection_id,
                                                                  const PopEntry& pop, std::uint64_t now_us) {
    const auto refuse = [](std::string_view reason) { return fail(std::string(reason)); };
    if (!pop.key) return refuse("no pinned ed25519_pubkey");
    if (frame.payload_type != protocol::PayloadType::StunMsg) return refuse("wrong payload type");
    if (frame.connection_id != connection_id) return refuse("frame cid mismatch");
    const auto punch = protocol::parse_punch_instruction(frame.payload);
    if (!punch) return refuse("malformed punch");
    if (punch->connection_id != connection_id) return refuse("payload cid mismatch");
    if (punch->region != pop.name) return refuse("region mismatch");
    if (!is_global_routable(punch->client_addr)) return refuse("client addr is not global routable");
    if (const auto late = check_message_time(punch->timestamp_us, now_us); !late.empty()) return refuse(late);
    if (!crypto::default_suite().ed25519_verify(*pop.key, protocol::punch_signed_preimage_v1(*punch),
                                                punch->signature)) {
        return refuse("bad pop punch signature");
    }
    return punch->client_addr;
}

Outcome<std::string_view> PunchSchedule::add(const base::SocketAddress& client, Instant now) {
    const auto same = [&](const Burst& burst) { return burst.client == client; };
    if (std::any_of(bursts_.begin(), bursts_.end(), same)) {
        return fail(std::string_view("skipped: duplicate burst active"));
    }
    if (bursts_.size() >= kMaxBursts) return fail(std::string_view("rejected: global punch cap reached"));
    std::erase_if(recent_, [&](Instant started_at) { return now - started_at > 60s; });
    if (recent_.size() >= kMaxPerMinute) return fail(std::string_view("rejected: cid punch rate exhausted"));
    recent_.push_back(now);
    bursts_.push_back({client, now, now, kFirstPause});
    return {};
}

std::vector<base::SocketAddress> PunchSchedule::due(Instant now) {
    std::vector<base::SocketAddress> clients;
    for (Burst& burst : bursts_) {
        if (burst.next > now || now - burst.started >= kBurstLength) continue;
        clients.push_back(burst.client);
        ++burst.sent;
        burst.next = now + burst.pause;
        burst.pause = std::min(burst.pause * 3 / 2, kMaxPause);
    }
    return clients;
}

Instant PunchSchedule::next_due() const {
    Instant next = Instant::max();
    for (const Burst& burst : bursts_) next = std::min({next, burst.next, burst.started + kBurstLength});
    return next;
}

std::vector<PunchSchedule::Ended> PunchSchedule::take_ended(Instant now) {
    std::vector<Ended> ended;
    std::erase_if(bursts_, [&](const Burst& burst) {
        if (now - burst.started < kBurstLength) return false;
        ended.push_back({burst.client, burst.sent});
        return true;
    });
    return ended;
}

void PunchSchedule::drop(const base::SocketAddress& client) {
    std::erase_if(bursts_, [&](const Burst& burst) { return burst.client == client; });
}

HolePuncher::HolePuncher(std::shared_ptr<base::UdpSocket> socket, std::uint64_t connection_id)
    : socket_(std::move(socket)), cid_(protocol::cid_text(connection_id)) {}

void HolePuncher::schedule_punch(const base::SocketAddress& client) {
    if (thread_.finished()) {  // started on demand, because most hosts never need the thread
        auto thread =
            base::Thread::start("quillomar-host-punch", [this](const std::stop_token& stop) { run(stop); });
        if (!thread) return fmt::print("[daemon] ZQ-PUNCH1 cid={}: {}\n", cid_, thread.error().message());
        thread_ = *std::move(thread);
    }
    (void)requested_.try_send(base::SocketAddress(client));
}

void HolePuncher::run(const std::stop_token& stop) {
    PunchSchedule schedule;
    while (!stop.stop_requested()) {
        const Instant wake = std::min(schedule.next_due(), base::monotonic_now() + 60s);
        if (const auto client = requested_.recv_until(wake, stop)) begin(schedule, *client);
        const Instant now = base::monotonic_now();
        for (const auto& client : schedule.due(now)) send(schedule, client);
        for (const auto& ended : schedule.take_ended(now)) {
            fmt::print("[daemon] ZQ-PUNCH1 cid={} to {} sent {} packet(s)\n", cid_, ended.client.text(),
                       ended.sent);
        }
    }
}

void HolePuncher::begin(PunchSchedule& schedule, const base::SocketAddress& client) const {
    if (const auto added = schedule.add(client, base::monotonic_now()); !added)
        fmt::print("[daemon] ZQ-PUNCH1 cid={} to {} {}\n", cid_, client.text(), added.error());
}

void HolePuncher::send(PunchSchedule& schedule, const base::SocketAddress& client) const {
    const auto sent = socket_->send_to({}, client);
    if (sent) return;
    fmt::print("[daemon] ZQ-PUNCH1 cid={} to {} failed: {}\n", cid_, client.text(), sent.error().message());
    schedule.drop(client);
}

}  // namespace quillomar::host
