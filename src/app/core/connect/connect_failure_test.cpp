#include "app/core/connect/connect_failure.h"

#include <gtest/gtest.h>

#include "client/bridge/session_records.h"

namespace quillomar::app::testing {
namespace {

using client::bridge::ConnectErrorInfo;
using enum client::bridge::ConnectErrorKind;
using Kind = ConnectFailureKind;

TEST(ConnectFailure, ClassifiesErrorsOfTheLibrary) {
    const struct {
        ConnectErrorInfo error;
        Kind kind;
    } kCases[] = {
        {{Protocol, "account_mismatch", ""}, Kind::ControllerKeyUnusable},
        {{Crypto, "controller_key_auth_canceled", ""}, Kind::ControllerKeyAuthCanceled},
        {{Crypto, "auth_canceled", ""}, Kind::ControllerKeyAuthCanceled},
        {{Crypto, "controller_key_unavailable", "timeout"}, Kind::ControllerKeyUnavailable},
        {{Protocol, "acl_denied", ""}, Kind::HostAuthorizationDenied},
        {{Crypto, "host_key_exposure_upgrade_required", ""}, Kind::HostUpgradeRequired},
        {{Protocol, "host_below_version_floor", ""}, Kind::HostBelowVersionFloor},
        {{AuthorizationDenied, "x", "controller custody sign failed: BlobMissing"},
         Kind::HostAuthorizationDenied},
        {{Protocol, "x", "controller custody sign failed: BlobMissing"}, Kind::ControllerKeyUnusable},
        {{Protocol, "x", "controller custody sign failed: AuthCanceled"}, Kind::ControllerKeyAuthCanceled},
        {{Protocol, "x", "controller custody sign failed: Busy"}, Kind::ControllerKeyUnavailable},
        {{Rendezvous, "rendezvous", "refused: host_authorization_denied"}, Kind::HostAuthorizationDenied},
        {{Rendezvous, "rendezvous", "host busy: another controller holds this host"}, Kind::HostBusy},
        {{Rendezvous, "rendezvous", "host refused: its user has ended the session"}, Kind::HostDismissed},
        {{Rendezvous, "rendezvous", "unexpected reply prefix"}, Kind::HostUnreachable},
        {{Rendezvous, "rendezvous", "stale ZQ-RV1 signature timestamp"}, Kind::WrongClock},
        {{Rendezvous, "rendezvous", "future ZQ-RV1 signature timestamp"}, Kind::WrongClock},
        {{Rendezvous, "rendezvous", "waiting for ZQ-RV1 relay reply"}, Kind::HostUnreachable},
        {{PopSelector, "pop_selector", "every probe: Timeout"}, Kind::HostUnreachable},
        {{PopSelector, "pop_selector", "no relays"}, Kind::PopUnavailable},
        {{Io, "io", "Connection refused (os error 61)"}, Kind::Network},
        {{Io, "io", "Operation too slow (os error 60)"}, Kind::HostUnreachable},
        {{Session, "session", "Unknown (os error -3)"}, Kind::Network},
        {{Session, "session", "BadFrame"}, Kind::Other},
    };
    for (const auto& one : kCases) {
        EXPECT_EQ(base::debug(classify_connect_failure(one.error).kind), base::debug(one.kind))
            << one.error.code << ": " << one.error.message;
    }
}

TEST(ConnectFailure, HasMessagesForUsers) {
    set_language(Language::English);
    const auto text = [](const std::optional<ConnectErrorInfo>& error) {
        return connect_failure_text(classify_connect_failure(error)).to_string().toStdString();
    };
    EXPECT_EQ(
        text({}),
        "Connection failed (connect_failed). Try again; if it keeps happening, open Details and send the "
        "text to your administrator.");
    EXPECT_EQ(
        text({{Io, "io", "Connection refused (os error 61)"}}),
        "Network error (system error 61); the connection was not made. Check this device's network, VPN "
        "or proxy and try again.");
    EXPECT_EQ(text({{Io, "io", "broken"}}),
              "Network error; the connection was not made. Check this device's network, VPN or proxy and try "
              "again.");
    EXPECT_EQ(text({{Protocol, "host_below_version_floor", ""}}),
              "The remote host's Quillomar is too old (version unknown). Upgrade it to 4.1.28 or later.");
    EXPECT_EQ(classify_connect_failure({{PopSelector, "pop_selector", "no relays"}}).detail,
              "popSelector/pop_selector: no relays");
}

TEST(ConnectFailure, ExtractsTheHardwareReason) {
    const auto reason = [](const std::string& message) {
        return classify_connect_failure({{Crypto, "controller_hardware_unavailable", message}})
            .hardware_reason;
    };
    EXPECT_EQ(reason("apple_no_secure_enclave : none (os error 5)"), "apple_no_secure_enclave");
    EXPECT_EQ(reason("no colon"), "check_failed");
    EXPECT_EQ(reason(": nothing"), "check_failed");
}

}  // namespace
}  // namespace quillomar::app::testing
