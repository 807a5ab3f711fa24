#pragma once

#include <QDeadlineTimer>
#include <QFuture>
#include <QObject>
#include <chrono>
#include <optional>
#include <set>
#include <vector>

#include "app/core/common/library.h"
#include "app/core/common/localized_text.h"

namespace quillomar::app {

/// One open remote desktop.
struct SessionTab {
    std::int64_t session = 0;  ///< id in the client library; changes when a lost connection is replaced
    QString label;
    QString target;  ///< what the user has connected to; unique among the tabs
    QString platform = QStringLiteral("unknown");
    std::optional<std::int64_t> texture = {};  ///< texture with its latest video frame
    /// Permanent id of the tab: the id of its first session. Set by the registry.
    std::int64_t id = 0;
};

/// A session that ended on its own. The user hasn't closed its tab.
struct EndedSession {
    QString target;
    QString label;
    LocalizedText reason;
    QString details;                    ///< technical details; may be empty
    QDeadlineTimer refused_until = {};  ///< the computer refuses this device until then
};

enum class SessionOpenResult { Opened, SelectedExisting, CapReached };

/// All open remote desktops, one per tab, from left to right.
///
/// The user may sign out while a connection is being established. Callers therefore read detach_generation()
/// before they connect, and pass it to is_current_detach_generation() together with the new session.
class SessionRegistry : public QObject {
    Q_OBJECT
 public:
    explicit SessionRegistry(Library& library) : library_(library) {}

    const std::vector<SessionTab>& tabs() const { return tabs_; }
    int index_of_target(const QString& target) const;  ///< -1 if there is none
    /// Returns nullptr if the tab has been closed.
    const SessionTab* find(std::int64_t id) const;
    /// Returns the tab that is shown, or nullptr if there is none. That is possible even if tabs are open:
    /// see remove_ended_session().
    const SessionTab* active() const;
    int active_index() const { return active_; }

    /// Opens a tab and activates it, unless `in_background` is true. If there already is a tab with this
    /// target, activates that one instead. Changes nothing if the limit is reached. If no tab was opened, the
    /// caller has to end the session with disconnect_detached_session().
    SessionOpenResult open_session_tab(SessionTab tab, bool in_background = false);
    void select_session_index(int index);
    void reorder_session_tabs(int from, int to);
    /// Ends the session and then removes the tab.
    QFuture<void> close_session_tab(std::int64_t id);
    bool is_closing(std::int64_t id) const { return closing_.contains(id); }

    /// Removes the tab of a session that ended on its own, and adds the session to ended(). If the tab was
    /// active, no other tab becomes active, because otherwise what the user is typing would reach another
    /// computer.
    void remove_ended_session(std::int64_t id, LocalizedText reason, QString details,
                              std::chrono::milliseconds refused_for = {});
    /// Sessions that ended on their own, until the user connects to them again or dismisses the message.
    const std::vector<EndedSession>& ended() const { return ended_; }
    void dismiss_ended(const QString& target);
    void dismiss_all_ended();

    /// Replaces the tab's session. Returns false if the tab is closed or closing.
    bool renew_session(std::int64_t id, std::int64_t session);
    void set_texture(std::int64_t id, std::optional<std::int64_t> texture);

    /// Sets the number of tabs that the account allows. Never more than eight tabs can be open.
    void set_session_cap(std::optional<std::int64_t> cap);
    std::size_t session_cap() const { return cap_; }
    bool is_cap_reached() const { return tabs_.size() >= cap_; }

    /// Returns false if a connection to this target is already being established.
    bool begin_connecting(const QString& target);
    void end_connecting(const QString& target);
    bool is_connecting(const QString& target) const { return connecting_.contains(target); }
    bool is_connecting() const { return !connecting_.empty(); }

    /// Removes all tabs immediately. The future is finished when their sessions have ended or timed out.
    QFuture<void> end_all();
    int detach_generation() const { return detach_generation_; }
    /// Returns false and ends the session if all tabs have been removed since that generation.
    bool is_current_detach_generation(int generation, std::int64_t session);
    /// Ends a session that has no tab. Gives up after detached_session_timeout.
    QFuture<void> disconnect_detached_session(std::int64_t session);
    std::chrono::milliseconds detached_session_timeout = std::chrono::seconds(5);

 Q_SIGNALS:
    void changed();

 private:
    static constexpr std::size_t kMaxTabs = 8;

    int index_of(std::int64_t id) const;
    void remove(int index);

    Library& library_;
    std::vector<SessionTab> tabs_;
    std::vector<EndedSession> ended_;
    int active_ = -1;
    std::size_t cap_ = kMaxTabs;
    std::set<QString> connecting_;
    std::set<std::int64_t> closing_;
    int detach_generation_ = 0;
};

}  // namespace quillomar::app
