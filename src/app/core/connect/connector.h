#pragma once

#include <QFuture>
#include <QObject>
#include <QSizeF>
#include <array>
#include <chrono>
#include <expected>
#include <functional>

#include "app/core/account/api_error.h"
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
class Navigator;
struct EndedSession;

enum class ConnectOutcome {
    Connected,  ///< a tab for the computer is open
    Stop,       ///< another attempt would fail in the same way
    Failed      ///< another attempt may succeed
};

/// This device's permission to control the account's computers.
enum class ControlPermission {
    NeverRequested,
    Active,
    Other  ///< requested, rejected, ended or not known
};

/// Connects to the computer that the user has typed or clicked, and opens its session in a tab. Shows a
/// message if that fails.
class Connector : public QObject {
    Q_OBJECT
 public:
    Connector(Library& library, AccountSessionManager& account, ControllerCapabilityStore& hardware,
              SessionRegistry& sessions, Navigator& navigator);

    /// Connects to an access id, a device id, an address in the local network, or the name of a device.
    QFuture<ConnectOutcome> connect_to_target(const QString& typed);
    /// Connects to a device in the account's list.
    QFuture<ConnectOutcome> connect_to_device(bridge::DeviceListItem device);
    bool is_connecting_to(const bridge::DeviceListItem& device) const;
    /// Connects to the computer of a session that ended on its own.
    QFuture<ConnectOutcome> connect_again(const EndedSession& ended);

    /// Ends the tab's session and connects again in up to three attempts, while the tab stays where it is.
    /// Attempts don't count while this computer has no network. If all of them fail, the tab is removed, and
    /// the home page shows why. Returns false, without any change, if the tab has reconnected too often.
    /// Returns true immediately if the tab is already reconnecting.
    QFuture<bool> reconnect_session_tab(std::int64_t tab);
    /// Allows a tab to reconnect that has reconnected too often.
    void reset_reconnect_limit(std::int64_t tab);

    /// The account's devices and hosts. Set by the code that loads them; cleared by a sign-out.
    KnownComputers known;
    /// Maximum size of the remote picture, in device pixels.
    QSizeF view_size;

    /// Returns the state of this device's permission to connect, as the account service reports it now.
    std::function<QFuture<ControlPermission>()> read_permission = [] {
        return QtFuture::makeReadyFuture(ControlPermission::Other);
    };

    /// An attempt that fails sooner is repeated once, immediately.
    std::chrono::milliseconds quick_failure = std::chrono::seconds(5);
    /// Pause before each attempt to reconnect.
    std::array<std::chrono::milliseconds, 3> reconnect_pauses{
        std::chrono::seconds(0), std::chrono::seconds(2), std::chrono::seconds(5)};
    /// Pause after an attempt to reconnect without a network.
    std::chrono::milliseconds offline_pause = std::chrono::seconds(2);
    /// Hosts fetch new permissions every 30 seconds.
    std::chrono::milliseconds permission_timeout = std::chrono::seconds(35);
    std::chrono::milliseconds permission_pause = std::chrono::seconds(3);

 Q_SIGNALS:
    /// Emitted for a failure that the user must see, unless the controller key can be replaced.
    void failed(const ConnectFailure& failure);

 private:
    struct ConnectRequest {
        QString target;
        QString label;
        std::optional<bridge::DeviceListItem> device = {};
        QString direct_address = {};
        std::optional<std::int64_t> tab = {};  ///< tab that reconnects
    };
    /// The signed-in user's state when they requested a connection. If it has changed since, the attempt is
    /// abandoned.
    struct RequestContext {
        bridge::AccountSession account;
        std::int64_t generation;
        int detach_generation;
        int key_wipes;
    };
    /// The reason why a connection was refused or has failed.
    struct Refusal {
        ConnectOutcome outcome = ConnectOutcome::Stop;
        LocalizedText text = {};                     ///< empty if the user needs no message
        std::optional<ConnectFailure> failure = {};  ///< set if there are technical details to show
        bool rejected_by_host = false;               ///< the host has answered, but doesn't trust this device
        bool is_offline = false;                     ///< this device can't reach any relay
    };
    /// The session's id in the client library, or the reason why there is none.
    using DialResult = std::expected<std::int64_t, Refusal>;

    std::optional<RequestContext> request_context() const;
    bool is_current(const RequestContext& request_context) const;
    /// Returns false if the attempt is for a tab that the user has closed.
    bool is_tab_open(const ConnectRequest& request) const;

    // Resolving the request to a host, and opening its tab
    QFuture<ConnectOutcome> connect_to(ConnectRequest request);
    QFuture<ConnectOutcome> resolve_access_id(QString access_id, RequestContext request_context);
    QFuture<ConnectOutcome> connect_to_host(ConnectRequest request, RequestContext request_context);
    ConnectOutcome open_tab(const ConnectRequest& request, std::int64_t session);
    QFuture<DialResult> wait_for_permission(ConnectRequest request, RequestContext request_context,
                                            Refusal refusal);
    void show_refusal(const Refusal& refusal);
    void end_tab(std::int64_t tab, const Refusal& refusal);
    void end_connecting(const QString& target, const RequestContext& request_context);

    // Establishing the session with a host (dial.cpp)
    QFuture<DialResult> dial(ConnectRequest request, RequestContext request_context);
    QFuture<std::optional<Refusal>> check_account_access(ConnectRequest request,
                                                         RequestContext request_context);
    QFuture<Refusal> failed_request(ConnectRequest request, RequestContext request_context,
                                    AccountApiError error);
    QFuture<std::expected<bridge::ClientIdentity, Refusal>> load_identity(QString target);
    QFuture<bridge::ConnectResult> connect_in_two_attempts(bridge::ConnectParams params,
                                                           RequestContext request_context);
    std::int64_t controller_key_session(const RequestContext& request_context) const;
    QFuture<void> log_connect_attempt_failure(bridge::ConnectResult result, std::string target,
                                              std::uint64_t started_at, std::string attempt);
    QFuture<Refusal> refusal_of(ConnectRequest request, RequestContext request_context,
                                ConnectFailure failure, std::uint64_t started_at);
    QFuture<bool> reaches_a_relay(RequestContext request_context);
    QFuture<void> show_not_authorized_dialog(LocalizedText text);
    QFuture<void> warn_host_version_once_per_day(QString target, std::uint64_t started_at);

    Library& library_;
    AccountSessionManager& account_;
    ControllerCapabilityStore& hardware_;
    SessionRegistry& sessions_;
    Navigator& navigator_;
    ReconnectLimiter limiter_;
    HostVersionWarnings host_versions_;
};

}  // namespace quillomar::app
