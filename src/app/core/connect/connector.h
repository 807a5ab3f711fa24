#pragma once

#include <QFuture>
#include <QObject>
#include <QSizeF>
#include <array>
#include <chrono>
#include <expected>

#include "app/core/common/library.h"
#include "app/core/connect/connect_failure.h"
#include "app/core/connect/connect_target.h"
#include "app/core/connect/host_version.h"
#include "app/core/connect/reconnect_limiter.h"
#include "client/bridge/session_records.h"

namespace quillomar::app {

class AccountSessionManager;
class ControllerCapabilityStore;
class SessionRegistry;
class Stage;

enum class ConnectOutcome {
    Connected,  ///< a tab for the computer is open
    Stop,       ///< another attempt would end in the same way
    Failed      ///< it may work another time
};

/// From what was typed or clicked to a session in a tab, or to the reason why not, which it tells the person.
class Connector : public QObject {
    Q_OBJECT
 public:
    Connector(Library& library, AccountSessionManager& account, ControllerCapabilityStore& hardware,
              SessionRegistry& sessions, Stage& stage);

    /// To an access id, a device id, an address in the local network, or the name of a device.
    QFuture<ConnectOutcome> connect_to_target(const QString& typed);
    /// To a device of the account's list.
    QFuture<ConnectOutcome> connect_to_device(bridge::DeviceListItem device);
    bool is_connecting_to(const bridge::DeviceListItem& device) const;

    /// Ends the tab's session and connects anew, in three attempts at most, while the tab stays where it is.
    /// If they fail, the tab closes and the person hears why. False, and nothing has changed, when the tab
    /// has reconnected too often. True at once when it is reconnecting already.
    QFuture<bool> reconnect_session_tab(std::int64_t tab);

    /// Whoever loads the account's lists puts them here. A sign-out empties it.
    KnownComputers known;
    /// How large the remote picture may be, in pixels of the screen.
    QSizeF view_size;

    /// What fails sooner is tried once more at once.
    std::chrono::milliseconds quick_failure = std::chrono::seconds(5);
    /// Before each attempt to reconnect.
    std::array<std::chrono::milliseconds, 3> reconnect_pauses{
        std::chrono::seconds(0), std::chrono::seconds(2), std::chrono::seconds(5)};

 Q_SIGNALS:
    /// To be told, unless the controller key can be replaced.
    void failed(const ConnectFailure& failure);

 private:
    struct Wish {
        QString target;
        QString label;
        std::optional<bridge::DeviceListItem> device = {};
        QString direct_address = {};
        bool show_failure = true;
        std::optional<std::int64_t> tab = {};  ///< that reconnects
    };
    /// Who asked, and when. A sign-out in the meantime ends it all.
    struct Asker {
        bridge::AccountSession account;
        std::int64_t generation;
        int detach_generation;
        int key_wipes;
    };
    /// A session of the library, or what is to be done without one.
    using Dialled = std::expected<std::int64_t, ConnectOutcome>;

    std::optional<Asker> asker() const;
    bool is_current(const Asker& asker) const;
    /// Nobody waits for a tab that they have closed.
    bool is_wanted(const Wish& wish) const;

    // From what was asked for to one host, and then to its tab
    QFuture<ConnectOutcome> connect_to(Wish wish);
    QFuture<ConnectOutcome> resolve_access_id(QString access_id, Asker asker);
    QFuture<ConnectOutcome> connect_to_host(Wish wish, Asker asker);
    ConnectOutcome open_tab(const Wish& wish, std::int64_t session);
    void end_connecting(const QString& target, const Asker& asker);

    // From a host to a session (dial.cpp)
    QFuture<Dialled> dial(Wish wish, Asker asker);
    QFuture<std::optional<ConnectOutcome>> refused_by_account(Wish wish, Asker asker);
    QFuture<bool> key_is_of_another_account(Asker asker);
    QFuture<std::optional<bridge::ClientIdentity>> load_identity(QString target);
    QFuture<bridge::ConnectResult> connect_in_two_attempts(bridge::ConnectParams params, Asker asker);
    std::int64_t controller_key_session(const Asker& asker) const;
    QFuture<void> log_connect_attempt_failure(bridge::ConnectResult result, std::string target,
                                              std::uint64_t began, std::string attempt);
    QFuture<ConnectOutcome> tell_failure(Wish wish, ConnectFailure failure, std::uint64_t began);
    QFuture<void> show_not_authorized_dialog(QString label);
    QFuture<void> warn_host_version_once_per_day(QString target, std::uint64_t began);

    Library& library_;
    AccountSessionManager& account_;
    ControllerCapabilityStore& hardware_;
    SessionRegistry& sessions_;
    Stage& stage_;
    ReconnectLimiter limiter_;
    HostVersionWarnings host_versions_;
};

}  // namespace quillomar::app
