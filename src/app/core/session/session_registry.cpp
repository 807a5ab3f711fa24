#include "app/core/session/session_registry.h"

#include <fmt/format.h>

#include <algorithm>

#include "app/core/common/app_logger.h"
#include "app/core/common/coroutine.h"
#include "app/core/common/future_timeout.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

template <typename Is>
int index_where(const std::vector<SessionTab>& tabs, Is is) {
    const auto found = std::ranges::find_if(tabs, is);
    return found == tabs.end() ? -1 : static_cast<int>(found - tabs.begin());
}

}  // namespace

int SessionRegistry::index_of(std::int64_t id) const {
    return index_where(tabs_, [id](const SessionTab& tab) { return tab.id == id; });
}

int SessionRegistry::index_of_target(const QString& target) const {
    return index_where(tabs_, [&](const SessionTab& tab) { return tab.target == target; });
}

const SessionTab* SessionRegistry::find(std::int64_t id) const {
    const int index = index_of(id);
    return index < 0 ? nullptr : &tabs_[index];
}

const SessionTab* SessionRegistry::active() const { return active_ < 0 ? nullptr : &tabs_[active_]; }

SessionOpenResult SessionRegistry::open_session_tab(SessionTab tab, bool in_background) {
    if (const int open = index_of_target(tab.target); open >= 0) {
        select_session_index(open);
        return SessionOpenResult::SelectedExisting;
    }
    if (is_cap_reached()) return SessionOpenResult::CapReached;
    std::erase_if(ended_, [&](const EndedSession& ended) { return ended.target == tab.target; });
    tab.id = tab.session;
    tabs_.push_back(std::move(tab));
    if (!in_background) active_ = static_cast<int>(tabs_.size()) - 1;
    Q_EMIT changed();
    return SessionOpenResult::Opened;
}

void SessionRegistry::select_session_index(int index) {
    if (index < 0 || index >= std::ssize(tabs_) || index == active_) return;
    active_ = index;
    Q_EMIT changed();
}

void SessionRegistry::reorder_session_tabs(int from, int to) {
    const auto count = std::ssize(tabs_);
    if (from < 0 || from >= count || to < 0 || to >= count || from == to) return;
    const std::int64_t active = this->active() ? this->active()->id : -1;
    const auto first = tabs_.begin();
    if (from < to) {
        std::rotate(first + from, first + from + 1, first + to + 1);
    } else {
        std::rotate(first + to, first + from, first + from + 1);
    }
    active_ = index_of(active);
    Q_EMIT changed();
}

QFuture<void> SessionRegistry::close_session_tab(std::int64_t id) {
    const int open = index_of(id);
    if (open < 0 || !closing_.insert(id).second) co_return;
    log_info("session", fmt::format("closed by the user: session={}", tabs_[open].session));
    Q_EMIT changed();
    co_await library_.ask<call::session_disconnect>(tabs_[open].session);
    if (const int index = index_of(id); index >= 0) remove(index);
    closing_.erase(id);
    Q_EMIT changed();
}

/// If the active tab is removed, the next one becomes active, or else the last one.
void SessionRegistry::remove(int index) {
    tabs_.erase(tabs_.begin() + index);
    if (index < active_ || active_ == std::ssize(tabs_)) --active_;
}

void SessionRegistry::remove_ended_session(std::int64_t id, LocalizedText reason, QString details,
                                           std::chrono::milliseconds refused_for) {
    const int index = index_of(id);
    if (index < 0 || is_closing(id)) return;
    const SessionTab& tab = tabs_[index];
    ended_.push_back(
        {tab.target, tab.label, std::move(reason), std::move(details), QDeadlineTimer(refused_for)});
    const bool was_active = index == active_;
    remove(index);
    if (was_active) active_ = -1;
    Q_EMIT changed();
}

void SessionRegistry::dismiss_ended(const QString& target) {
    std::erase_if(ended_, [&](const EndedSession& ended) { return ended.target == target; });
    Q_EMIT changed();
}

void SessionRegistry::dismiss_all_ended() {
    ended_.clear();
    Q_EMIT changed();
}

bool SessionRegistry::renew_session(std::int64_t id, std::int64_t session) {
    const int index = index_of(id);
    if (index < 0 || is_closing(id)) return false;
    tabs_[index].session = session;
    Q_EMIT changed();
    return true;
}

void SessionRegistry::set_texture(std::int64_t id, std::optional<std::int64_t> texture) {
    const int index = index_of(id);
    if (index < 0 || tabs_[index].texture == texture) return;
    tabs_[index].texture = texture;
    Q_EMIT changed();
}

void SessionRegistry::set_session_cap(std::optional<std::int64_t> cap) {
    cap_ = cap && *cap > 0 ? std::min(static_cast<std::size_t>(*cap), kMaxTabs) : kMaxTabs;
}

bool SessionRegistry::begin_connecting(const QString& target) {
    if (!connecting_.insert(target).second) return false;
    Q_EMIT changed();
    return true;
}

void SessionRegistry::end_connecting(const QString& target) {
    if (connecting_.erase(target) > 0) Q_EMIT changed();
}

QFuture<void> SessionRegistry::end_all() {
    ++detach_generation_;
    closing_.clear();
    connecting_.clear();
    active_ = -1;
    std::vector<QFuture<void>> ends;
    for (const SessionTab& tab : std::exchange(tabs_, {}))
        ends.push_back(disconnect_detached_session(tab.session));
    Q_EMIT changed();
    for (const auto& end : ends) co_await end;
}

bool SessionRegistry::is_current_detach_generation(int generation, std::int64_t session) {
    if (generation == detach_generation_) return true;
    disconnect_detached_session(session);
    return false;
}

QFuture<void> SessionRegistry::disconnect_detached_session(std::int64_t session) {
    const auto ended = library_.ask<call::session_disconnect>(session);
    const auto answer = co_await with_timeout(detached_session_timeout, ended);
    if (answer && !answer->error) co_return;
    const std::string why = answer ? answer->error->message : "timeout";
    log_warn("session",
             fmt::format("native disconnect of detached session {} did not finish (signed out; the transport "
                         "may stay open until Quillomar exits)",
                         session),
             why);
}

}  // namespace quillomar::app
