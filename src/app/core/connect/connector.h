#pragma once

#include <QFuture>
#include <QObject>
#include <array>
#include <chrono>
#include <functional>

#include "app/core/connect/connect_target.h"
#include "app/core/connect/dialer.h"
#include "app/core/connect/host_version.h"
#include "app/core/connect/reconnect_limiter.h"

namespace quillomar::app {

class ControllerCapabilityStore;
class Navigator;
class SessionRegistry;
struct EndedSession;

/// This device's permission to control the account's computers.
enum class ControlPermission {
    Missing,  ///< never requested, rejected, revoked or expired
    Active,
    Other  ///< requested or not known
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
    QFuture<ConnectOutcome> connect_to_device(const bridge::DeviceListItem& device);
    bool is_connecting_to(const bridge::DeviceListItem& device) const;
    /// Connects to the computer of a session that ended on its own.
    QFuture<ConnectOutcome> connect_again(const EndedSession& ended);

    /// Ends the tab's session and connects again in up to three attempts, while the tab stays where it is.
    /// Attempts don't count while this computer has no network. If all of them fail, the tab is removed, and
    /// the home page shows why. Returns false, without any change, if the tab has reconnected too often.
    /// Returns true immediately if the tab is already reconnecting.
    QFuture<bool> reconnect_session_tab(std::int64_t tab);
    /// Removes a tab whose session has ended because the remote user has turned off remote control. The home
    /// page shows the reason.
    void end_tab_without_remote_control(std::int64_t tab);
    /// Allows a tab to reconnect that has reconnected too often.
    void reset_reconnect_limit(std::int64_t tab);

    /// The account's devices and hosts. Set by the code that loads them; cleared by a sign-out.
    KnownComputers known;
    /// Establishes the sessions.
    Dialer dialer;

    /// Returns the state of this device's permission to connect, as the account service reports it now.
    std::function<QFuture<ControlPermission>()> read_permission = [] {
        return QtFuture::makeReadyFuture(ControlPermission::Other);
    };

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
    std::optional<RequestContext> request_context() const;
    bool is_current(const RequestContext& request_context) const {
        return dialer.is_current(request_context);
    }
    /// Returns false if the attempt is for a tab that the user has closed.
    bool is_tab_open(const ConnectRequest& request) const;

    // Resolving the request to a host, and opening its tab
    QFuture<ConnectOutcome> connect_to(ConnectRequest request);
    QFuture<ConnectOutcome> resolve_access_id(QString access_id, RequestContext request_context);
    QFuture<ConnectOutcome> connect_to_host(ConnectRequest request, RequestContext request_context);
    bool show_open_tab(const QString& target);
    QFuture<DialResult> dial(ConnectRequest request, RequestContext request_context);
    QFuture<void> warn_host_version_once_per_day(QString target, std::uint64_t started_at);
    ConnectOutcome open_tab(const ConnectRequest& request, std::int64_t session);
    QFuture<DialResult> wait_for_permission(ConnectRequest request, RequestContext request_context,
                                            Refusal refusal);
    QFuture<DialResult> dial_until_permitted(ConnectRequest request, RequestContext request_context,
                                             DialResult dial_result);
    void show_refusal(const Refusal& refusal);
    void end_tab(std::int64_t tab, const Refusal& refusal);
    void end_connecting(const QString& target, const RequestContext& request_context);
    QFuture<void> show_not_authorized_dialog(LocalizedText text);

    Library& library_;
    AccountSessionManager& account_;
    ControllerCapabilityStore& hardware_;
    SessionRegistry& sessions_;
    Navigator& navigator_;
    ReconnectLimiter limiter_;
    HostVersionWarnings host_versions_;
};

}  // namespace quillomar::app
