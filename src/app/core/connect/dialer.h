#pragma once

#include <QFuture>
#include <QObject>
#include <QSizeF>
#include <chrono>
#include <expected>
#include <functional>
#include <optional>

#include "app/core/account/api_error.h"
#include "app/core/common/library.h"
#include "app/core/connect/connect_failure.h"
#include "client/bridge/account_records.h"
#include "client/bridge/connect_records.h"

namespace quillomar::app {

class AccountSessionManager;

enum class ConnectOutcome {
    Connected,  ///< a tab for the computer is open
    Stop,       ///< another attempt would fail in the same way
    Failed      ///< another attempt may succeed
};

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

/// Establishes sessions with hosts, and finds out why that has failed. The caller shows the result to the
/// user.
class Dialer : public QObject {
    Q_OBJECT
 public:
    Dialer(Library& library, AccountSessionManager& account);

    /// Connects to the request's target: a device id, or the name of a device that the account service knows.
    /// Uses the request's direct address if it has one.
    QFuture<DialResult> dial(ConnectRequest request, RequestContext request_context);
    /// Returns false if the user has signed out or in again since the request.
    bool is_current(const RequestContext& request_context) const;

    /// Maximum size of the remote picture, in device pixels.
    QSizeF view_size;
    /// An attempt that fails sooner is repeated once, immediately.
    std::chrono::milliseconds quick_failure = std::chrono::seconds(5);
    /// Returns true if this computer reaches the internet only over IPv6.
    std::function<bool()> lacks_ipv4;

 private:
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

    Library& library_;
    AccountSessionManager& account_;
};

}  // namespace quillomar::app
