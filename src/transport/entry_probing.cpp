#include "transport/entry_probing.h"

#include <algorithm>

#include "base/guarded.h"
#include "base/poller.h"
#include "base/thread.h"
#include "base/udp_socket.h"
#include "protocol/relay/relay_probe.h"

namespace quillomar::transport {
namespace {

struct Sample {
    enum class State { Pending, Sent, Replied, Lost, NotSent };
    State state = State::Pending;
    Instant due;  ///< time to send it; once it is sent, time at which it counts as lost
    Duration rtt{};

    bool open() const { return state == State::Pending || state == State::Sent; }
};

/// The results for one relay so far.
struct Probed {
    std::vector<Sample> samples;  ///< empty until sampling has started
    std::optional<std::string> error;
    std::optional<Duration> resolve_time;
    bool resolved = false;

    bool finished() const {
        return error ||
               (!samples.empty() && std::none_of(samples.begin(), samples.end(), std::mem_fn(&Sample::open)));
    }
};

/// State that is shared with the threads. They can outlive the round, because the system's resolver can't be
/// interrupted.
struct Round {
    const Instant deadline;
    const Duration interval;
    const Duration sample_timeout;
    const std::size_t samples;
    const ProbeResolver resolve;
    base::Guarded<std::vector<Probed>> relays;
};

/// Sends the samples to one relay, each from a separate socket, because the answers don't contain which
/// sample they belong to.
class Sampling {
 public:
    Sampling(Round& round, std::size_t relay, const base::SocketAddress& address, Instant start,
             base::Poller poller)
        : round_(round), relay_(relay), samples_(round.samples), poller_(std::move(poller)) {
        for (std::size_t i = 0; i < samples_.size(); ++i) {
            samples_[i].due = start + static_cast<std::int64_t>(i) * round.interval;
            auto socket = base::UdpSocket::bind(
                {address.ip.is_v4() ? base::IpAddress::v4(0, 0, 0, 0) : base::IpAddress::v6({})});
            if (socket && socket->connect(address)) {
                poller_.watch(socket->fd(), i, true, false);
                sockets_.push_back(std::make_unique<base::UdpSocket>(*std::move(socket)));
            } else {
                samples_[i].state = Sample::State::NotSent;
                sockets_.push_back(nullptr);
            }
        }
    }

    void run() {
        while (true) {
            const Instant now = base::monotonic_now();
            if (now >= round_.deadline) return;
            Instant next = round_.deadline;
            for (std::size_t i = 0; i < samples_.size(); ++i) {
                if (samples_[i].open() && samples_[i].due <= now) advance(i, now);
                if (samples_[i].open()) next = std::min(next, samples_[i].due);
            }
            if (publish()) return;
            for (const auto& ready : poller_.wait(next)) receive(ready.token);
        }
    }

 private:
    void advance(std::size_t i, Instant now) {
        Sample& sample = samples_[i];
        if (sample.state == Sample::State::Sent) {
            sample.state = Sample::State::Lost;
        } else if (const auto sent = sockets_[i]->send({&protocol::kRelayProbe, 1}); !sent) {
            sample.state = sent.error().is_timeout() ? Sample::State::NotSent : Sample::State::Lost;
        } else {
            sample.state = Sample::State::Sent;
            sample.due = now + round_.sample_timeout;
        }
    }

    void receive(std::size_t i) {
        Sample& sample = samples_[i];
        std::array<std::uint8_t, 8> datagram;
        const auto received = sockets_[i]->try_receive_from(datagram);
        if (received && !(received->size == 1 && datagram[0] == protocol::kRelayProbeAnswer)) return;
        if (!received && received.error().is_timeout()) return;
        poller_.forget(sockets_[i]->fd());
        if (sample.state != Sample::State::Sent) return;
        sample.state = received ? Sample::State::Replied : Sample::State::Lost;
        sample.rtt = base::monotonic_now() - (sample.due - round_.sample_timeout);
    }

    /// Publishes the results. Returns true if nothing remains to be done.
    bool publish() {
        return round_.relays.change([&](std::vector<Probed>& relays) {
            relays[relay_].samples = samples_;
            return relays[relay_].finished();
        });
    }

    Round& round_;
    const std::size_t relay_;
    std::vector<Sample> samples_;
    std::vector<std::unique_ptr<base::UdpSocket>> sockets_;
    base::Poller poller_;
};

void probe(Round& round, std::size_t relay, const std::string& probe_address) {
    const Instant start = base::monotonic_now();
    const auto address = round.resolve(probe_address);
    const Instant resolved = base::monotonic_now();
    if (resolved >= round.deadline) return;
    auto poller = base::Poller::create();
    round.relays.change([&](std::vector<Probed>& relays) {
        relays[relay].resolve_time = resolved - start;
        relays[relay].resolved = address.has_value();
        if (!address) {
            relays[relay].error = "resolve: " + address.error().message();
        } else if (!poller) {
            relays[relay].error = "probe: " + poller.error().message();
        }
    });
    if (address && poller) Sampling(round, relay, *address, resolved, *std::move(poller)).run();
}

EntryProbeOutcome entry_outcome_at_close(const std::string& region, const Probed& probed, Instant deadline) {
    EntryProbeOutcome outcome{{region, std::nullopt, 1.0}, probed.error, probed.resolve_time};
    if (outcome.error) return outcome;
    if (!probed.resolved) {
        outcome.error = "window_elapsed";
        return outcome;
    }
    std::vector<Duration> replies;
    std::size_t counted = 0;
    for (const Sample& sample : probed.samples) {
        // A sample for which there was no time counts as lost. A sample that couldn't be sent is ignored.
        const bool too_late = sample.state == Sample::State::Pending && sample.due >= deadline;
        const bool sent = sample.state != Sample::State::Pending && sample.state != Sample::State::NotSent;
        if (sent || too_late) ++counted;
        if (sample.state == Sample::State::Replied) replies.push_back(sample.rtt);
    }
    if (counted == 0) {
        outcome.error = "no_sample_sent";
    } else if (replies.empty()) {
        outcome.error = "no_reply";
    } else {
        std::sort(replies.begin(), replies.end());
        outcome.rtt = replies[replies.size() / 2];
        outcome.loss = static_cast<double>(counted - replies.size()) / static_cast<double>(counted);
    }
    return outcome;
}

}  // namespace

std::vector<EntryProbeOutcome> probe_entry_round(const std::vector<protocol::PopEndpoint>& entries,
                                                 const PopSelectorConfig& config, const ProbeTiming& timing,
                                                 const ProbeResolver& resolve) {
    const std::shared_ptr<Round> round(
        new Round{.deadline = base::monotonic_now() + timing.window,
                  .interval = timing.interval,
                  .sample_timeout = config.sample_timeout,
                  .samples = std::clamp<std::size_t>(config.samples_per_pop, 1, 10),
                  .resolve = resolve,
                  .relays = base::Guarded(std::vector<Probed>(entries.size()))});
    for (std::size_t i = 0; i < entries.size(); ++i) {
        auto thread =
            base::Thread::start("quillomar-entry-probe-" + entries[i].region,
                                [round, i, address = entries[i].tcp_addr] { probe(*round, i, address); });
        if (thread) {
            thread->detach();
        } else {
            round->relays.change(
                [&](std::vector<Probed>& relays) { relays[i].error = "spawn: " + thread.error().message(); });
        }
    }
    (void)round->relays.wait_until(round->deadline, [](const std::vector<Probed>& relays) {
        return std::all_of(relays.begin(), relays.end(), std::mem_fn(&Probed::finished));
    });
    const std::vector<Probed> relays = round->relays.get();
    std::vector<EntryProbeOutcome> outcomes;
    outcomes.reserve(entries.size());
    for (std::size_t i = 0; i < entries.size(); ++i) {
        outcomes.push_back(entry_outcome_at_close(entries[i].region, relays[i], round->deadline));
    }
    return outcomes;
}

}  // namespace quillomar::transport
