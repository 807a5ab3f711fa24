#include "host/files/file_service.h"

#include <fmt/format.h>

#include "base/poll.h"
#include "host/files/file_bandwidth.h"
#include "host/files/stale_partials.h"
#include "host/link/packet_batch.h"

namespace quillomar::host {
namespace {

using protocol::Channel;
using protocol::FileBlock;
using protocol::FileMessage;
using protocol::Frame;
using protocol::PayloadType;

constexpr std::size_t kMaxEventsAtOnce = 64;
constexpr Duration kTick = 20ms;
constexpr Duration kIdleTick = 1s;
constexpr Duration kBusyInterval = 1s;
constexpr Duration kShutdownTimeout = 500ms;
/// Delay of the second cleanup. By then, partial files of the previous session are old enough to be removed.
constexpr Duration kSecondCleanupDelay = 45s;
constexpr Duration kCleanupInterval = 30s;

/// Skips the cleanup if there was one shortly before, because it can take long and controllers can reconnect
/// often.
void clean_if_due(const RootedDir& root, const std::stop_token& stop) {
    static std::atomic<Instant> next = Instant();
    const Instant now = base::monotonic_now();
    if (now < next.load()) return;
    next = now + kCleanupInterval;
    remove_stale_partials(root, stop);
}

}  // namespace

/// Runs on the service's thread.
class FileService::Worker {
 public:
    Worker(std::shared_ptr<Shared> shared, ChannelLink link, FileAccess access, bool reliable_path)
        : shared_(std::move(shared)),
          link_(std::move(link)),
          dispatcher_(std::move(access), reliable_path,
                      [events = std::weak_ptr(shared_)](std::uint64_t job, FileDigestJob::Outcome outcome) {
                          if (auto alive = events.lock()) alive->events.send(Digest{job, std::move(outcome)});
                      }) {}

    void run(const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            auto event = shared_->events.recv_until(base::monotonic_now() + timeout(), stop);
            auto next_link = shared_->next_link.change([](auto& next) { return std::exchange(next, {}); });
            if (next_link) {
                link_ = *std::move(next_link);
                dispatcher_.restart();
                bandwidth_ = FileBandwidth(link_.sender.sent_bytes());
            }
            for (std::size_t taken = 0; event; event = shared_->events.try_recv()) {
                std::visit([this](auto& one) { handle(one); }, *event);
                if (++taken == kMaxEventsAtOnce) break;
            }
            const Instant now = base::monotonic_now();
            allowed_ = bandwidth_.available(shared_->allowance, shared_->path_bytes_per_second,
                                            link_.sender.sent_bytes(), now);
            dispatcher_.pump(allowed_, now);
            send(dispatcher_.take_outbox());
            report_busy_loop(now);
        }
    }

 private:
    void handle(Digest& digest) {
        dispatcher_.on_digest(digest.job, std::move(digest.outcome), base::monotonic_now());
    }
    void handle(ReceivedFrame& received) {
        Frame& frame = received.frame;
        if (auto opened = link_.receive.decrypt_frame(frame); !opened) {
            return log_failure("ignoring undecryptable payload", base::debug(opened.error()));
        }
        const Instant now = base::monotonic_now();
        if (frame.payload_type == PayloadType::FileBlock) {
            auto block = FileBlock::decode(frame.payload);
            if (block) return dispatcher_.handle_inbound(*std::move(block), now);
            log_failure("ignoring malformed block", base::debug(block.error()));
        } else {
            const auto message = FileMessage::decode(frame.payload_type, frame.payload);
            if (message) return dispatcher_.handle_message(*message, now, now - received.received_at);
            log_failure("ignoring malformed payload", base::debug(message.error()));
        }
    }

    Duration timeout() const {
        if (!dispatcher_.busy()) return kIdleTick;
        if (!dispatcher_.may_send()) return kTick;
        if (allowed_ > 0) return Duration::zero();
        return std::clamp<Duration>(bandwidth_.next_due() - base::monotonic_now(), 1ms, kTick);
    }

    void report_busy_loop(Instant now) {
        if (now - std::max(shared_->allowed_at.load(), reported_busy_at_) < kBusyInterval) return;
        reported_busy_at_ = now;
        send({{.type = PayloadType::ControlPing, .payload = {}}});
    }

    /// Payloads that can't be sent are dropped, and are sent again like those that the network loses.
    void send(FileOutbox outbox) {
        PacketBatch batch;
        batch.reserve(outbox.size() * Frame::kMaxLen);
        for (FilePayload& payload : outbox) {
            Frame frame;
            frame.payload_type = payload.type;
            frame.stream_id = Frame::kFileStream;
            frame.timestamp_us = base::unix_time_us();
            frame.payload = std::move(payload.payload);
            if (!link_.seal(frame) || !batch.add(frame)) {
                log_failure("send failed", base::debug(frame.payload_type) + " doesn't fit a packet");
            }
        }
        std::vector<ByteView> packets(batch.size());
        for (std::size_t i = 0; i < packets.size(); ++i) packets[i] = batch[i];
        for (std::span<const ByteView> rest = packets; !rest.empty();) {
            const auto sent = link_.sender.send_packets(rest, link_.peer);
            if (!sent) log_failure("send failed", base::debug(sent.error()));
            rest = rest.subspan(sent.value_or(1));
        }
    }

    void log_failure(std::string_view what, const std::string& error) {
        if (!log_.allows_line(base::monotonic_now())) return;
        fmt::print(stderr, "    [file] {}: {}\n", what, error);
    }

    std::shared_ptr<Shared> shared_;
    ChannelLink link_;
    FileDispatcher dispatcher_;
    base::RateLimitedLog log_{"file"};
    std::uint64_t allowed_ = 0;  ///< in the previous iteration
    FileBandwidth bandwidth_{link_.sender.sent_bytes()};
    Instant reported_busy_at_;
};

std::expected<std::unique_ptr<FileService>, std::string> FileService::start(SessionLink& link,
                                                                            FileAccess access) {
    std::unique_ptr<FileService> service(new FileService(link));
    if (access.root && access.root->writable()) {
        auto clean = [root = access.root](const std::stop_token& stop) {
            clean_if_due(*root, stop);
            if (base::sleep_until(base::monotonic_now() + kSecondCleanupDelay, stop))
                clean_if_due(*root, stop);
        };
        auto cleaner = base::Thread::start("file-cleaner", std::move(clean));
        if (!cleaner) return fail("cleanup stale partials: " + cleaner.error().message());
        service->cleaner_ = *std::move(cleaner);
    }
    auto worker = std::make_unique<Worker>(service->shared_, ChannelLink::split_off(link, Channel::File),
                                           std::move(access), link.listener.reliable_ordered());
    auto thread = base::Thread::start(
        "files", [worker = std::move(worker)](const std::stop_token& stop) { worker->run(stop); });
    if (!thread) return fail("file thread: " + thread.error().message());
    service->thread_ = *std::move(thread);
    return service;
}

FileService::~FileService() {
    const Instant deadline = base::monotonic_now() + kShutdownTimeout;
    for (base::Thread* thread : {&thread_, &cleaner_}) thread->request_stop();
    shared_->events.close();
    for (base::Thread* thread : {&thread_, &cleaner_}) {
        if (!thread->join_until(deadline)) thread->detach();
    }
}

void FileService::receive(ReceivedFrame frame) { shared_->events.try_send(std::move(frame)); }

void FileService::restart(Instant) { shared_->next_link.set(ChannelLink::split_off(link_, Channel::File)); }

}  // namespace quillomar::host
