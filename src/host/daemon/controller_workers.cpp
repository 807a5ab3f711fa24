#include "host/daemon/controller_workers.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>

namespace quillomar::host {

ControllerWorkers::~ControllerWorkers() { close(); }

void ControllerWorkers::spawn(const std::shared_ptr<base::UdpSocket>& socket, ReceivedFrame client_hello,
                              SessionStartContext context) {
    const base::SocketAddress source = client_hello.source;
    auto inbox = std::make_shared<RouterInbox>(kMaxQueued);
    (void)inbox->try_send(std::move(client_hello));
    HostSocket listener(socket, inbox);
    workers_.insert_or_assign(
        source, Running{inbox, ControllerWorker::spawn(std::move(listener), std::move(context))});
}

void ControllerWorkers::forward_to_worker(const base::SocketAddress& worker, ReceivedFrame frame) {
    const auto running = workers_.find(worker);
    if (running == workers_.end()) return;
    if (running->second.inbox->try_send(std::move(frame)) != base::Sent::Full) return;
    if (!dropped_.add()) return;
    fmt::print(stderr,
               "[daemon] controller worker for {}: queue full ({} datagrams); datagram dropped, "
               "dropped_total={}\n",
               worker.text(), kMaxQueued, dropped_.total());
}

std::vector<ReceivedFrame> ControllerWorkers::take_unread(const base::SocketAddress& worker) {
    std::vector<ReceivedFrame> unread;
    const auto running = workers_.find(worker);
    if (running == workers_.end()) return unread;
    while (auto received = running->second.inbox->try_recv()) unread.push_back(*std::move(received));
    return unread;
}

ControllerWorkers::Ended ControllerWorkers::remove_ended(base::RateLimitedLog& unauthenticated_log,
                                                         Instant now) {
    Ended ended;
    for (auto& [address, running] : workers_) {
        if (!running.worker.finished()) continue;
        if (const auto outcome = running.worker.join()) {
            fmt::print(stderr, "[daemon] controller {} session ended\n", address.text());
        } else if (!outcome.error().never_admitted || unauthenticated_log.allows_line(now)) {
            fmt::print(stderr, "[daemon] controller {} session error: {}\n", address.text(),
                       outcome.error().text);
        }
        ended.workers.push_back(address);
    }
    for (const auto& address : ended.workers) {
        std::ranges::move(take_unread(address), std::back_inserter(ended.unread));
        workers_.erase(address);
    }
    return ended;
}

void ControllerWorkers::close(const base::SocketAddress& worker) {
    const auto running = workers_.find(worker);
    if (running != workers_.end()) running->second.inbox->close();
}

void ControllerWorkers::close() {
    for (auto& [address, running] : workers_) running.inbox->close();
}

}  // namespace quillomar::host
