#pragma once

#include "base/packed_values.h"
#include "crypto/secret_buffer.h"

/// Relays, connections to hosts, and their errors, as the user interface sees them.
namespace quillomar::client::bridge {

// Errors

enum class ConnectErrorKind : std::int32_t {
    Io,
    PopSelector,
    Rendezvous,
    Protocol,
    Session,
    Crypto,
    Identity,
    InvalidParams,
    InvalidSession,
    AuthorizationDenied,
};
JSON_ENUM(ConnectErrorKind)
struct ConnectErrorInfo {
    ConnectErrorKind kind{};
    std::string code;
    std::string message;
    JSON_RECORD(ConnectErrorInfo, kind, code, message)
};

struct OperationResult {
    std::optional<ConnectErrorInfo> error = {};
    JSON_RECORD(OperationResult, error)
};

// Relays and connections

/// The Ed25519 key of a computer, loaded from a file.
struct ClientIdentity {
    crypto::SecretBuffer secret_key;
    Bytes public_key;
    std::string device_id;
    std::string key_path;
    JSON_RECORD(ClientIdentity, secret_key, public_key, device_id, key_path)
};
struct ClientIdentityResult {
    std::optional<ClientIdentity> identity = {};
    std::optional<ConnectErrorInfo> error = {};
    JSON_RECORD(ClientIdentityResult, identity, error)
};

/// Settings for choosing a relay, as in transport::PopSelectorConfig. `spare_ms` isn't used.
struct PopSelectorConfigDto {
    std::int32_t samples_per_pop = 3;
    std::int32_t sample_timeout_ms = 800;
    std::int32_t reprobe_interval_ms = 90'000;
    double min_relative_improvement = 0.25;
    std::int32_t min_rtt_improvement_ms = 30;
    std::int32_t confirm_rounds = 3;
    std::int32_t switch_cooldown_ms = 300'000;
    std::int32_t strong_sticky_rtt_ms = 200;
    double degraded_rtt_ratio = 3.0;
    std::int32_t failure_rounds = 2;
    std::int32_t spare_ms = 21'600'000;
    std::optional<std::string> pinned_region = {};
    JSON_RECORD(PopSelectorConfigDto, samples_per_pop, sample_timeout_ms, reprobe_interval_ms,
                min_relative_improvement, min_rtt_improvement_ms, confirm_rounds, switch_cooldown_ms,
                strong_sticky_rtt_ms, degraded_rtt_ratio, failure_rounds, spare_ms, pinned_region)
};
struct PopMetadata {
    std::string region;
    std::string udp_endpoint;  ///< with a host name
    std::string udp_address;   ///< like udp_endpoint, but with an IP address
    std::string tcp_endpoint;
    bool enabled = false;
    JSON_RECORD(PopMetadata, region, udp_endpoint, udp_address, tcp_endpoint, enabled)
};
/// The relay in use, and why it was chosen. `switched` is true if it has replaced another one.
struct SelectedPop {
    PopMetadata pop;
    std::optional<std::int32_t> rtt_ms;
    bool switched = false;
    std::string reason;
    JSON_RECORD(SelectedPop, pop, rtt_ms, switched, reason)
};

enum class PopProbeState : std::int32_t { Idle, Probing, Ready, Failed, NoAssignedPops };
JSON_ENUM(PopProbeState)
/// State of measuring the relays. `probe_finished` is true after a measurement has ended, otherwise
/// std::nullopt.
struct PopProbeStatus {
    PopProbeState state{};
    std::string display_text;
    bool failed = false;
    std::optional<bool> probe_finished;
    std::optional<std::uint32_t> rtt_ms;
    JSON_RECORD(PopProbeStatus, state, display_text, failed, probe_finished, rtt_ms)
};

/// A request to connect to a host. `client_time_ms` isn't used. `password_flags` is true if `password` is a
/// one-time code.
struct ConnectParams {
    std::string host_id;
    ClientIdentity identity;
    std::optional<std::string> pop_override;  ///< IP:port, like the other addresses
    std::optional<std::string> direct_addr;
    PopSelectorConfigDto pop_selector;
    std::int32_t timeout_ms = 10'000;
    std::optional<std::string> bind_addr;
    std::int64_t client_time_ms = 0;
    std::optional<std::string> password;
    bool password_flags = false;
    std::optional<std::int32_t> preferred_width;
    std::optional<std::int32_t> preferred_height;
    std::optional<bool> connect_rv2_required;
    JSON_RECORD(ConnectParams, host_id, identity, pop_override, direct_addr, pop_selector, timeout_ms,
                bind_addr, client_time_ms, password, password_flags, preferred_width, preferred_height,
                connect_rv2_required)
};
struct Session {
    std::int64_t id = 0;
    JSON_RECORD(Session, id)
};
struct ConnectResult {
    std::optional<Session> session = {};
    std::optional<ConnectErrorInfo> error = {};
    JSON_RECORD(ConnectResult, session, error)
};

}  // namespace quillomar::client::bridge
