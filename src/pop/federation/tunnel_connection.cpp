#include "pop/federation/tunnel_connection.h"

#include <array>

namespace quillomar::pop {
namespace {

constexpr std::size_t kReadAtOnce = 8192;  // this much space always remains after an incomplete frame
constexpr int kReadsInTurn = 16;
constexpr std::size_t kWriteAtOnce = 65536;
constexpr Duration kWriteTimeout = 5s;
constexpr Duration kCheckInterval = 1s;

// Tokens that aren't generations of streams, which start at 1 and never get this high.
constexpr std::uint64_t kTunnelToken = UINT64_MAX;
constexpr std::uint64_t kWakerToken = UINT64_MAX - 1;

class TunnelConnection {
 public:
    TunnelConnection(TlsStream tls, TunnelRole role, const FederationTables& tables)
        : tls_(std::move(tls)),
          tables_(tables),
          handle_(std::make_shared<TunnelConnectionHandle>(tls_.peer().region)),
          streams_(role, now_),
          legs_(streams_, poller_),
          demux_(tables, handle_, streams_, legs_, now_) {
        handle_->commands.set_waker(waker_);
        poller_.watch(waker_->fd(), kWakerToken, true, false);
        tables_.connections.add(handle_);
    }
    ~TunnelConnection() {
        tables_.connections.remove(handle_);
        handle_->commands.close();
        while (handle_->commands.try_recv()) {  // destroys late commands and closes the legs in them
        }
    }

    TunnelEnd run(const std::stop_token& stop) {
        const std::stop_callback wake(stop, [this] { waker_->wake(); });
        while (!stop.stop_requested()) {
            bool more = take_commands();
            more |= read();
            if (now_ - last_check_ >= kCheckInterval) check_timers();
            more |= tls_.carries_home_status() && demux_.send_home_status(now_);
            write();
            if (failed_) return TunnelEnd::Failure;
            if (streams_.end()) return *streams_.end();
            wait(more);
        }
        return TunnelEnd::Stopped;
    }

 private:
    // Both functions return true if there may be more data.

    bool take_commands() {
        while (!streams_.is_busy()) {
            auto command = handle_->commands.try_recv();
            if (!command) return false;
            demux_.handle(*std::move(command), now_);
        }
        return true;
    }

    bool read() {
        std::array<std::uint8_t, kReadAtOnce> buffer;
        handle_events();
        for (int i = 0; i < kReadsInTurn && streams_.input_room() >= buffer.size(); ++i) {
            auto count = tls_.try_read(buffer);
            if (!count && count.error().kind() == base::IoErrorKind::WouldBlock) return streams_.is_busy();
            if (!count || *count == 0) {
                failed_ = true;
                return false;
            }
            streams_.receive(ByteView(buffer).first(*count), now_);
            handle_events();
        }
        return true;  // TLS may have buffered data for which the socket doesn't become readable again
    }

    void handle_events() {
        while (auto event = streams_.next_event(now_)) demux_.handle(*std::move(event), now_);
    }

    void write() {
        while (true) {
            while (outgoing_.size() < kWriteAtOnce) {
                auto frame = streams_.next_frame(now_);
                if (!frame) break;
                if (outgoing_.empty()) write_started_at_ = now_;
                outgoing_.append(frame->frame);
                if (frame->stream) legs_.stream_has_room(*frame->stream);
            }
            if (outgoing_.empty()) return;
            auto count = tls_.try_write(outgoing_.bytes());
            if (!count) {
                const bool waits = count.error().kind() == base::IoErrorKind::WouldBlock;
                if (!waits || now_ - write_started_at_ >= kWriteTimeout) failed_ = true;
                return;
            }
            outgoing_.drop(*count);
            write_started_at_ = now_;
        }
    }

    void check_timers() {
        last_check_ = now_;
        streams_.check_timers(now_);
        handle_events();
        legs_.check_timers(now_);
        demux_.check_timers(now_);
    }

    void wait(bool more_to_do) {
        const bool busy = streams_.is_busy();  // in this case, only the peer can make progress, by reading
        poller_.watch(tls_.fd(), kTunnelToken, !busy, !outgoing_.empty());
        const auto ready = poller_.wait(more_to_do && !busy ? now_ : last_check_ + kCheckInterval);
        now_ = base::monotonic_now();
        for (const auto& event : ready) {
            if (event.token == kWakerToken) waker_->clear();
            if (event.token < kWakerToken) legs_.ready(event, now_);
        }
    }

    Instant now_ = base::monotonic_now();
    Instant last_check_ = now_;
    TlsStream tls_;
    const FederationTables& tables_;
    const std::shared_ptr<base::Waker> waker_ = std::make_shared<base::Waker>();
    const TunnelConnections::Handle handle_;
    base::Poller poller_;
    TunnelStreams streams_;
    SplicedLegs legs_;
    FedDemux demux_;

    base::ByteQueue outgoing_;
    Instant write_started_at_ = now_;
    bool failed_ = false;
};

}  // namespace

TunnelEnd serve_tunnel(TlsStream tls, TunnelRole role, const FederationTables& tables,
                       const std::stop_token& stop) {
    return TunnelConnection(std::move(tls), role, tables).run(stop);
}

}  // namespace quillomar::pop
