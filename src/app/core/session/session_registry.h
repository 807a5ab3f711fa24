#pragma once

#include <QDeadlineTimer>
#include <QFuture>
#include <QObject>
#include <chrono>
#include <optional>
#include <set>
#include <vector>

#include "app/core/common/library.h"
#include "app/core/common/words.h"

namespace quillomar::app {

/// One open remote desktop.
struct SessionTab {
    std::int64_t session = 0;  ///< the library's number; a new one after a lost link
    QString label;
    QString target;  ///< what it was opened for; no two tabs have the same
    QString platform = QStringLiteral("unknown");
    std::optional<std::int64_t> texture = {};  ///< where its newest picture is
    /// The name of the tab, for good: its first session's number, which the registry puts here.
    std::int64_t id = 0;
};

/// A session that ended on its own. The user hasn't closed its tab.
struct EndedSession {
    QString target;
    QString label;
    Words reason;
    QString details;                    ///< for experts; may be empty
    QDeadlineTimer refused_until = {};  ///< the computer refuses this device until then
};

enum class SessionOpenResult { Opened, SelectedExisting, CapReached };

/// All remote desktops that are open, each in a tab, from left to right.
///
/// Who connects takes the detach_generation() first, and asks is_current_detach_generation() with the session
/// that it got: after a sign-out that one belongs to nobody.
class SessionRegistry : public QObject {
    Q_OBJECT
 public:
    explicit SessionRegistry(Library& library) : library_(library) {}

    const std::vector<SessionTab>& tabs() const { return tabs_; }
    int index_of_target(const QString& target) const;  ///< -1 for none
    /// Nothing when it is gone.
    const SessionTab* find(std::int64_t id) const;
    /// The tab that is shown. Returns nullptr, and -1, if there is none, which is possible even if tabs are
    /// open: see remove_ended_session().
    const SessionTab* active() const;
    int active_index() const { return active_; }

    /// Shows a new tab, or the one that has this target already. At the cap it changes nothing. A session
    /// that finds no tab is still the caller's, to end with disconnect_detached_session().
    SessionOpenResult open_session_tab(SessionTab tab);
    void select_session_index(int index);
    void reorder_session_tabs(int from, int to);
    /// Ends the session and then removes the tab.
    QFuture<void> close_session_tab(std::int64_t id);
    bool is_closing(std::int64_t id) const { return closing_.contains(id); }

    /// Removes the tab of a session that ended on its own, and adds the session to ended(). If the tab was
    /// active, no other tab becomes active, because otherwise what the user is typing would reach another
    /// computer.
    void remove_ended_session(std::int64_t id, Words reason, QString details,
                              std::chrono::milliseconds refused_for = {});
    /// Sessions that ended on their own, until the user connects to them again or dismisses the message.
    const std::vector<EndedSession>& ended() const { return ended_; }
    void dismiss_ended(const QString& target);
    void dismiss_all_ended();

    /// The tab goes on with another session. False when it is gone, or about to be.
    bool renew_session(std::int64_t id, std::int64_t session);
    void set_texture(std::int64_t id, std::optional<std::int64_t> texture);

    /// How many tabs the account allows; more than eight are never open.
    void set_session_cap(std::optional<std::int64_t> cap);
    std::size_t session_cap() const { return cap_; }
    bool is_cap_reached() const { return tabs_.size() >= cap_; }

    /// False when somebody connects to it already.
    bool begin_connecting(const QString& target);
    void end_connecting(const QString& target);
    bool is_connecting(const QString& target) const { return connecting_.contains(target); }
    bool is_connecting() const { return !connecting_.empty(); }

    /// Removes all tabs at once. The future tells when their sessions have ended or been given up.
    QFuture<void> end_all();
    int detach_generation() const { return detach_generation_; }
    /// When all tabs have gone since then, it ends the session and says no.
    bool is_current_detach_generation(int generation, std::int64_t session);
    /// Ends a session that has no tab, if that can be done in time.
    QFuture<void> disconnect_detached_session(std::int64_t session);
    std::chrono::milliseconds detached_session_timeout = std::chrono::seconds(5);

 Q_SIGNALS:
    void changed();
    /// Emitted if the active tab is no longer active because its session ended on its own, because all
    /// sessions have ended, or because a new tab has opened. What the user is typing was meant for the
    /// former.
    void active_session_replaced();

 private:
    static constexpr std::size_t kMostTabs = 8;

    int index_of(std::int64_t id) const;
    void remove(int index);

    Library& library_;
    std::vector<SessionTab> tabs_;
    std::vector<EndedSession> ended_;
    int active_ = -1;
    std::size_t cap_ = kMostTabs;
    std::set<QString> connecting_;
    std::set<std::int64_t> closing_;
    int detach_generation_ = 0;
};

}  // namespace quillomar::app
