#pragma once

#include "client/bridge/account_records.h"
#include "client/bridge/connect_records.h"
#include "client/session/session.h"
#include "transport/pop_selector.h"

/// The relay that this process uses, and the progress of choosing it.
namespace quillomar::client::bridge {

/// Returns "POP-" followed by the relay's region.
std::string pop_label(const transport::SelectedPop& pop);
std::optional<std::uint32_t> pop_rtt_ms(const transport::SelectedPop& pop);

/// Records that a session uses this relay.
void note_pop_in_use(const transport::SelectedPop& pop);

/// Returns the relay's label, or a message if there is none.
std::optional<std::string> quillomar_get_active_pop();
PopProbeStatus quillomar_get_pop_probe_status();
std::optional<std::uint32_t> quillomar_get_pop_rtt_ms();

/// Measures all relays and updates the status.
Outcome<ConnectErrorInfo> quillomar_probe_active_pop(const AccountSession& session);

transport::PopSelectorConfig build_selector_config(const PopSelectorConfigDto& settings);
PopSelectorConfigDto pop_selector_config_dto_default();
/// Returns the relays of the built-in directory.
std::vector<PopMetadata> pop_selector_list_pops();
/// Always fails, because relays can't be chosen manually.
Outcome<ConnectErrorInfo> pop_selector_manual_pin(const std::string& pop_id);
/// Always returns std::nullopt.
std::optional<SelectedPop> pop_selector_current_selection();

}  // namespace quillomar::client::bridge
