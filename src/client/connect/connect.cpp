#include "client/connect/connect.h"

#include <fmt/format.h>

#include "client/connect/entry_selection.h"
#include "client/connect/last_good_path.h"
#include "client/connect/nat_probe.h"
#include "client/connect/relay_path.h"
#include "client/connect/relay_tcp_path.h"
#include "client/connect/rendezvous.h"
#include "client/connect/rendezvous_version.h"
#include "client/connect/transport_decision.h"
#include "client/connect/udp_handshake.h"
#include "crypto/identifiers.h"
#include "transport/connection_diagnostics.h"
#include "transport/relay_directory.h"

namespace quillomar::client {
namespace {

using protocol::ClientNatType;
using transport::ConnectError;
using transport::ConnectionSigner;
using transport::diagnostic_event;
namespace connect_error = transport::connect_error;

/// Timeout of a direct handshake. A host that can be reached directly answers within this time.
constexpr Duration kDirectAnswer = 1500ms;

std::string flag(bool value) { return value ? "true" : "false"; }

std::string milliseconds(const std::optional<Duration>& duration) {
    return duration ? std::to_string(*duration / 1ms) : "none";
}

std::string_view text_of(ClientNatType nat) {
    switch (nat) {
        case ClientNatType::Cone: return "cone";
        case ClientNatType::Symmetric: return "symmetric";
        case ClientNatType::Unknown: return "unknown";
    }
    return "";
}

/// Finds the host and connects to it over the best available path.
class HostConnector {
 public:
    HostConnector(const ConnectParams& params, ConnectionAttempt& attempt)
        : params_(params), attempt_(attempt) {}

    PathResult run() {
        if (params_.direct_address) {
            relay_ = *params_.direct_address;
            diagnostic_event("[02]", "direct_addr_selected", {{"relay_addr", relay_.text()}});
            return connect_over_udp(attempt_, relay_, ConnectionPath::ManualDirect);
        }
        TRY(RendezvousDecision decision, find_host());
        relay_ = decision.offer.addr;
        return connect_over_best_path(std::move(decision));
    }

    const base::SocketAddress& relay() const { return relay_; }
    const std::optional<transport::SelectedPop>& selected() const { return selected_; }
    std::string region_or(std::string_view otherwise) const {
        return selected_ ? selected_->endpoint.region : std::string(otherwise);
    }

 private:
    const protocol::PopEndpoint* selected_pop() const { return selected_ ? &selected_->endpoint : nullptr; }

    std::expected<RendezvousDecision, ConnectError> find_host() {
        if (params_.pop_override) {
            diagnostic_event("[02]", "pop_override_selected",
                             {{"rendezvous_addr", params_.pop_override->text()}});
            if (auto relay = transport::builtin_relay_at(*params_.pop_override))
                selected_ = transport::SelectedPop{*std::move(relay), std::nullopt, "override"};
            return request_host(*params_.pop_override);
        }
        const auto builtin = transport::builtin_directory();
        const auto& fetched = params_.fetched_directory;
        const bool use_fetched = fetched && !transport::enabled_pops(*fetched).empty();
        if (!use_fetched) {
            diagnostic_event("[02]", "pop_directory_fallback_builtin",
                             {{"reason", "fetched directory absent or had no enabled pops"}});
        }
        const auto& directory = use_fetched ? *fetched : builtin;
        const bool persist = directory == builtin;
        diagnostic_event("[02]", "pop_probe_start",
                         {{"pop_count", std::to_string(transport::enabled_pops(directory).size())}});
        EntrySelection& selection = EntrySelection::instance();
        const auto current = selection.current(directory, params_.pop_selector, persist);
        if (!current) {
            return request_from_chosen_relay(
                selection.choose_entry_pop(directory, params_.pop_selector, persist));
        }
        const BackgroundRelaySelection next(directory, params_.pop_selector, persist, current->region);
        auto decision = request_from_relay({*current, std::nullopt, "current"}, next.prefers_another());
        if (decision || selected_->rtt) return decision;  // the relay has answered, so the result is final
        auto choice = next.take();
        if (!choice || choice->selected.endpoint.region == current->region) return decision;
        return request_from_chosen_relay(std::move(choice));
    }

    std::expected<RendezvousDecision, ConnectError> request_from_chosen_relay(EntrySelection::Result choice) {
        if (!choice) return fail(connect_error::PopSelector{base::debug(choice.error())});
        for (const auto& outcome : choice->outcomes) {
            transport::ConnectionDiagnosticFields fields = {
                {"region", outcome.region},
                {"rtt_ms", milliseconds(outcome.rtt)},
                {"loss_rate", fmt::format("{:.3f}", outcome.loss)},
                {"resolve_ms", milliseconds(outcome.resolve_time)}};
            if (outcome.error) fields.push_back({"error", *outcome.error});
            diagnostic_event("[02]", "pop_probe_result", fields);
        }
        return request_from_relay(std::move(choice->selected));
    }

    /// Gives up if a stop is requested before the relay has answered.
    std::expected<RendezvousDecision, ConnectError> request_from_relay(transport::SelectedPop relay,
                                                                       std::stop_token stop = {}) {
        selected_ = std::move(relay);
        diagnostic_event("[02]", "pop_selected",
                         {{"region", selected_->endpoint.region},
                          {"rtt_ms", milliseconds(selected_->rtt)},
                          {"switched", flag(selected_->switched)},
                          {"reason", std::string(selected_->reason)}});
        const auto address = resolve_for(*attempt_.socket, selected_->endpoint.udp_addr);
        if (!address) return fail(connect_error::Rendezvous{address.error()});
        return request_host(*address, std::move(stop));
    }

    std::expected<RendezvousDecision, ConnectError> request_host(const base::SocketAddress& rendezvous,
                                                                 std::stop_token stop = {}) {
        diagnostic_event("[03]", "rendezvous_request_start",
                         {{"rendezvous_addr", rendezvous.text()}, {"selected_pop", region_or("unknown")}});
        RelayClient relay_client(*attempt_.socket, rendezvous, params_.timeout, std::move(stop));
        std::optional<RelayAddressProof> echo;
        std::optional<NatProbe> probe;
        if (LastGoodPaths::instance().take_relay_fast_path(params_.host_id, base::monotonic_now())) {
            diagnostic_event("[03]", "reconnect_relay_fast_path",
                             {{"nat_probe+cookie_echo+direct", "skipped"}});
            nat_ = ClientNatType::Symmetric;
        } else {
            probe.emplace(*attempt_.socket, rendezvous, selected_pop());
            relay_client.add([&](ByteView datagram, const auto& source) {
                return probe->handle_answer(datagram, source);
            });
            if (selected_) start_address_proof(echo);
            if (echo)
                relay_client.add(
                    [&](ByteView datagram, const auto& source) { return echo->answer(datagram, source); });
        }
        const bool rv2 = rv2_resolve(rv2_env_state(), params_.connect_rv2_required);
        const auto local = attempt_.socket->local_address();
        auto decision =
            request_peer(relay_client, selected_pop(),
                         {.host_id = params_.host_id,
                          .client_id = params_.client_id,
                          .udp_port = local ? local->port : std::uint16_t{0},
                          .nat = [&] { return nat_ = probe ? probe->result(relay_client) : nat_; },
                          .controller = attempt_.signer.public_key(),
                          .rv2 = rv2,
                          .pin_key = rv2 ? fed_pin_mac_key(attempt_.signer) : std::nullopt});
        if (selected_ && !selected_->rtt) selected_->rtt = relay_client.round_trip();
        if (echo) {
            diagnostic_event(
                "[03]",
                echo->completed() ? "candidate_cookie_echo_completed" : "candidate_cookie_echo_not_completed",
                {{"relay_addr", selected_->endpoint.udp_addr_literal}});
        }
        return decision;
    }

    void start_address_proof(std::optional<RelayAddressProof>& echo) const {
        const auto relay = resolve_pop_relay_addr(selected_->endpoint);
        if (!relay) return;
        auto offered = RelayAddressProof::offer(*attempt_.socket, *relay, attempt_.connection_id);
        if (offered) {
            echo.emplace(*std::move(offered));
        } else {
            diagnostic_event("[03]", "candidate_cookie_echo_failed",
                             {{"relay_addr", relay->text()}, {"error", transport::message(offered.error())}});
        }
    }

    PathResult connect_over_best_path(RendezvousDecision decision) {
        protocol::RelayOffer& offer = decision.offer;
        if (decision.federated) {
            diagnostic_event("[03]", "federated_decision",
                             {{"entry_tcp_addr", decision.federated->entry_tcp_addr.text()},
                              {"home_region", decision.federated->home_region}});
        }
        apply_directory_transport_caps(offer, selected_pop());
        diagnostic_event("[03]", "rendezvous_reply",
                         {{"relay_addr", relay_.text()},
                          {"host_addr", offer.host_addr ? offer.host_addr->text() : "none"},
                          {"client_nat", std::string(text_of(nat_))}});
        const auto candidate = find_direct_candidate(offer);
        if (decision.federated) return attach_to_other_region(attempt_, *decision.federated);
        const bool has_tcp_relay = offer.tcp_relay && offer.relay_tcp_addr;
        const auto region = selected_pop_region_for_tcp(selected_pop());
        std::optional<BackgroundRelayConnection> over_tcp;
        if (has_tcp_relay && region) over_tcp.emplace(attempt_, *offer.relay_tcp_addr, *region);
        if (candidate) {
            auto direct = connect_over_udp(attempt_, *candidate, ConnectionPath::Direct, kDirectAnswer);
            if (direct || candidate == relay_ || !may_try_another_path(attempt_, direct.error()))
                return direct;
            diagnostic_event("[04]", "direct_candidate_failed_relay_fallback",
                             {{"error", transport::message(direct.error())}});
        }
        if (!has_tcp_relay) {
            if (selected_ && offer.region != selected_->endpoint.region)
                prove_address(*attempt_.socket, relay_, attempt_.connection_id);
            return connect_over_udp(attempt_, relay_, ConnectionPath::Relay);
        }
        if (!region) return fail(region.error());
        return connect_relay_preferring_tcp(attempt_, relay_, *offer.relay_tcp_addr, *region, *over_tcp);
    }

    std::optional<base::SocketAddress> find_direct_candidate(const protocol::RelayOffer& offer) const {
        std::optional<base::SocketAddress> candidate;
        if (force_relay_enabled()) {
            diagnostic_event("[04]", "direct_candidate_ignored_force_relay",
                             {{"env", "QUILLOMAR_CONNECT_FORCE_RELAY"}});
        } else {
            candidate = direct_candidate(offer, nat_ == ClientNatType::Symmetric);
        }
        if (candidate) {
            diagnostic_event("[04]", "direct_candidate_selected",
                             {{"direct_addr", candidate->text()},
                              {"direct_route", candidate == offer.lan_addr ? "lan" : "public"}});
        } else {
            diagnostic_event("[04]", "relay_selected", {{"direct_route", "relay"}});
        }
        return candidate;
    }

    const ConnectParams& params_;
    ConnectionAttempt& attempt_;
    std::optional<transport::SelectedPop> selected_;
    ClientNatType nat_ = ClientNatType::Unknown;
    base::SocketAddress relay_;  ///< relay, or the host itself if its address was passed
};

std::expected<std::unique_ptr<Session>, ConnectError> connect_inner(const ConnectParams& params,
                                                                    const ConnectionSigner& signer) {
    TRY(auto socket, open_socket(params));
    const auto connection_id = params.connection_id != 0 ? std::optional(params.connection_id)
                                                         : crypto::derive_connection_id(params.host_id);
    if (!connection_id) return fail(connect_error::Protocol{"cannot derive connection_id from host_id"});
    ConnectionAttempt attempt{params, signer, *connection_id, std::move(socket)};
    HostConnector search(params, attempt);
    TRY(ConnectedPath connected, search.run());
    TRY(auto session, Session::start({.transport = std::move(connected.transport),
                                      .keys = std::move(connected.keys),
                                      .connection_id = *connection_id,
                                      .host_id = params.host_id,
                                      .path = connected.path,
                                      .selected_pop = search.selected()}));
    LastGoodPaths::instance().record_last_good(params.host_id, connected.path, base::monotonic_now());
    diagnostic_event("[09]", "connect_success",
                     {{"relay_addr", search.relay().text()},
                      {"selected_pop", search.region_or("direct")},
                      {"connection_path", std::string(connection_path_name(connected.path))},
                      {"selected_transport", std::string(selected_transport_name(connected.path))},
                      {"selected_transport_addr", connected.peer.text()}});
    return session;
}

/// Returns true if the path that was used last time may no longer work.
bool casts_doubt_on_last_path(const ConnectError& error) {
    return std::holds_alternative<connect_error::Rendezvous>(error) ||
           std::holds_alternative<connect_error::Protocol>(error) ||
           std::holds_alternative<connect_error::HostAuthorizationDenied>(error);
}

}  // namespace

std::expected<std::unique_ptr<Session>, ConnectError> connect_blocking_with_controller_custody(
    const ConnectParams& params, const ConnectionSigner* custody) {
    const auto timeout = std::chrono::duration_cast<std::chrono::milliseconds>(params.timeout);
    diagnostic_event("[01]", "connect_start",
                     {{"target_id_len", std::to_string(params.host_id.size())},
                      {"direct_addr", flag(params.direct_address.has_value())},
                      {"pop_override", flag(params.pop_override.has_value())},
                      {"timeout_ms", std::to_string(timeout.count())},
                      {"controller_custody", flag(custody != nullptr)}});
    const transport::DeviceKeySigner device(params.device_signing_key);
    auto session = connect_inner(params, custody != nullptr ? *custody : device);
    if (!session) {
        if (casts_doubt_on_last_path(session.error())) LastGoodPaths::instance().forget(params.host_id);
        diagnostic_event("[99]", "connect_failed", {{"error", transport::message(session.error())}});
    }
    transport::maybe_dump_connect_diagnostics(session ? "success" : "failed");
    return session;
}

}  // namespace quillomar::client
