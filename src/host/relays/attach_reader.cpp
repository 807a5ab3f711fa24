#include "host/relays/attach_reader.h"

#include <fmt/format.h>

#include <thread>

#include "base/end_process.h"
#include "base/hex.h"
#include "host/relays/attach_writer.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::host {
namespace {

using protocol::Frame;
using protocol::PayloadType;

constexpr std::size_t kMaxQueued = 1024;  // frames per session
constexpr Duration kForwardTimeout = 15s;
constexpr Duration kRetryInterval = 2ms;
constexpr Duration kCheckInterval = 1s;

constexpr std::uint32_t kMaxAttempts = 8;
constexpr Duration kTotalTimeout = 20s;
constexpr Duration kAttemptInterval = 100ms;

}  // namespace

AttachReader::AttachReader(PopEntry pop, const AttachContext& context, std::shared_ptr<AttachStream> stream,
                           std::shared_ptr<AttachDeadline> deadline)
    : pop_(std::move(pop)),
      relay_(*pop_.relay_tcp_addr),
      stream_(std::move(stream)),
      deadline_(std::move(deadline)),
      materials_(context.materials),
      end_(context.end),
      context_(context.session),
      sender_(outbox_) {
    context_.gate = std::make_shared<ClientHelloGate>(base::monotonic_now());
}

Outcome<std::string> AttachReader::run() {
    auto writer = base::Thread::start(
        "attach-writer", [writer = AttachWriter(pop_.name, context_.connection_id, stream_, outbox_,
                                                deadline_)]() mutable { writer.run(); });
    if (!writer) base::end_process("failed to spawn thread");
    Step step = Next::Continue;
    while (step == Next::Continue) step = serve();

    end_session();
    sender_.reset();
    if (!end_.stop_requested())
        // On shutdown, the session's last message must still be sent.
        outbox_->stop(step ? "attach ended" : step.error());
    writer->join();
    stream_->socket().shut_down();
    return step ? Outcome<std::string>() : fail(step.error());
}

AttachReader::Step AttachReader::serve() {
    for (Frame& frame : take_unread_frames()) {
        TRY(const Next next, on_frame(std::move(frame)));
        if (next == Next::End) return Next::End;
    }
    while (true) {
        if (!late_frames_.empty()) return Next::Continue;
        TRY(auto frame, stream_->next_frame());
        if (!frame) break;
        TRY(const Next next, on_frame(*std::move(frame)));
        if (next == Next::End) return Next::End;
    }
    const Instant now = base::monotonic_now();
    auto alive = deadline_->check(now);
    if (alive) {
        (void)base::wait_for_input({stream_->socket().fd(), session_ended_->fd()}, now + kCheckInterval,
                                   end_);
        if (end_.stop_requested()) return Next::End;
        alive = stream_->receive();
    }
    if (alive) return Next::Continue;
    // Relays close the connection when the controller has left.
    const bool closed = alive.error().kind() == base::IoErrorKind::UnexpectedEof && stream_->between_frames();
    if (closed && attempts_ > 0) return Next::End;
    return fail(fmt::format("{}: {}", stream_->reading(), alive.error().message()));
}

AttachReader::Step AttachReader::on_frame(Frame frame) {
    const Instant now = base::monotonic_now();
    if (protocol::has_tag(frame.payload, "ZQPOP-ADMISSION-MATACK-v1")) {
        TRY_DO(on_material_ack(frame, now));
        return Next::Continue;
    }
    if (frame.payload_type == PayloadType::HsClientHello) {
        if (frame.connection_id != context_.connection_id) {
            if (unauthenticated_log_.allows_line(now)) {
                fmt::print("[daemon][tcp] ClientHello for foreign connection id {} from {} dropped\n",
                           protocol::cid_text(frame.connection_id), relay_.text());
            }
            return Next::Continue;
        }
        deadline_->controller_arrived(now);
    }
    if (!session_) return on_frame_without_session(std::move(frame), now);
    TRY_DO(forward(std::move(frame)));
    return Next::Continue;
}

// Frames without a session

AttachReader::Step AttachReader::on_frame_without_session(Frame frame, Instant now) {
    const auto drop = [&](std::string_view what, std::string_view why) {
        if (unauthenticated_log_.allows_line(now))
            fmt::print("[daemon][tcp] {} from {} dropped{}\n", what, relay_.text(), why);
        return Next::Continue;
    };
    if (frame.payload_type != PayloadType::HsClientHello) {
        if (attempts_ > 0) return Next::Continue;  // late frames from the previous controller
        return drop("unverified " + base::debug(frame.payload_type),
                    " before source-address cookie verification");
    }
    auto verdict = context_.gate->check(frame, relay_, now);
    if (const auto* refused = std::get_if<ClientHelloGate::Refuse>(&verdict))
        return drop("ClientHello", fmt::format(": {}", refused->reason));
    if (auto* retry = std::get_if<ClientHelloGate::Retry>(&verdict)) {
        TRY_DO(send_retry(frame, std::move(retry->payload), now));
        return Next::Continue;
    }
    return begin_session(std::move(frame), now);
}

Outcome<std::string> AttachReader::send_retry(const Frame& client_hello, Bytes payload, Instant now) {
    Frame cookie;
    cookie.connection_id = client_hello.connection_id;
    cookie.payload_type = PayloadType::HsHelloRetryCookie;
    cookie.payload = std::move(payload);
    const auto queued = sender_->push(cookie.encode().value());
    if (!queued) return fail("retry cookie enqueue: " + queued.error());
    if (unauthenticated_log_.allows_line(now))
        fmt::print("[daemon][tcp] issued source-address retry cookie to {}\n", relay_.text());
    return {};
}

AttachReader::Step AttachReader::begin_session(Frame client_hello, Instant now) {
    if (attempts_ == 0) first_attempt_ = now;
    if (attempts_ >= kMaxAttempts || now - first_attempt_ >= kTotalTimeout) {
        fmt::print("[daemon][tcp] candidate bounds exhausted for {}: attempts={} elapsed_ms={}\n",
                   relay_.text(), attempts_, (now - first_attempt_) / 1ms);
        return Next::End;
    }
    if (attempts_++ > 0) std::this_thread::sleep_until(last_attempt_ + kAttemptInterval);
    last_attempt_ = base::monotonic_now();

    auto inbox = std::make_shared<RouterInbox>(kMaxQueued);
    SessionStartContext context = context_;
    context.attach = std::make_shared<const AttachedSession>(deadline_, inbox, session_ended_);
    HostSocket socket(stream_->socket().local_address().value_or(base::SocketAddress()), *sender_, inbox);
    session_.emplace(Session{inbox, ControllerWorker::spawn(std::move(socket), std::move(context))});
    TRY_DO(forward(std::move(client_hello)));
    return Next::Continue;
}

// Frames for a session

Outcome<std::string> AttachReader::forward(Frame frame) {
    ReceivedFrame received{std::move(frame), relay_};
    const Instant deadline = base::monotonic_now() + kForwardTimeout;
    base::Sent sent;
    // NOLINTNEXTLINE(bugprone-use-after-move): a full channel doesn't move the value
    while ((sent = session_->inbox->try_send(std::move(received))) == base::Sent::Full) {
        const Instant now = base::monotonic_now();
        if (const auto alive = deadline_->check(now); !alive)
            return fail("tcp forward: " + alive.error().message());
        if (now >= deadline) {
            return fail(fmt::format("the controller worker took no frame for {}s with {} queued",
                                    kForwardTimeout / 1s, kMaxQueued));
        }
        std::this_thread::sleep_for(kRetryInterval);
    }
    if (sent == base::Sent::Closed) late_frames_.push_back(std::move(received.frame));
    return {};
}

std::vector<Frame> AttachReader::take_unread_frames() {
    std::vector<Frame> leftovers;
    if (!session_ || !session_->inbox->closed()) return leftovers;
    while (auto received = session_->inbox->try_recv()) leftovers.push_back(std::move(received->frame));
    std::ranges::move(std::exchange(late_frames_, {}), std::back_inserter(leftovers));
    end_session();
    session_ended_->clear();  // safe only now, because the session's thread has ended
    return leftovers;
}

void AttachReader::end_session() {
    if (!session_) return;
    session_->inbox->close();
    if (const auto outcome = session_->worker.join()) {
        fmt::print(stderr, "[daemon][tcp] controller session over {} ended\n", pop_.name);
    } else if (!outcome.error().never_admitted || unauthenticated_log_.allows_line(base::monotonic_now())) {
        fmt::print(stderr, "[daemon][tcp] controller session over {} error: {}\n", pop_.name,
                   outcome.error().text);
    }
    session_.reset();
}

// Messages from the relay itself

Outcome<std::string> AttachReader::on_material_ack(const Frame& frame, Instant now) {
    using Acknowledged = AdmissionMaterialTable::Acknowledged;
    const auto ack = protocol::parse_admission_material_ack(frame.payload);
    if (!ack) return fail("bad admission material ACK: " + base::debug(ack.error()));
    const bool routine = materials_->is_next_push_routine(pop_.name, now);
    const Acknowledged known = materials_->acknowledge(pop_.name, *ack, now);
    if (known == Acknowledged::New || known == Acknowledged::Refused) deadline_->record_activity(now);
    const std::string digest = base::to_hex(ack->material_digest);
    if (known == Acknowledged::New || known == Acknowledged::Again) {
        if (!routine) {
            fmt::print("[register] {}: admission material ACK 已按摘要匹配 digest={}\n",
                       pop_.lower_case_name(), digest);
        }
    } else {
        fmt::print(
            "[register] {}: admission material ACK 未确认 accepted={} digest={} (匹配的负ACK已进入推送冷却; 不匹配则忽略)\n",
            pop_.lower_case_name(), ack->cached, digest);
    }
    return {};
}

}  // namespace quillomar::host
