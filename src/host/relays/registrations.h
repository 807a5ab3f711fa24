#pragma once

#include <unordered_map>

#include "host/relays/admission_material_table.h"
#include "host/relays/pop_entry.h"
#include "host/relays/registration_exchange.h"
#include "host/relays/relay_message_sender.h"
#include "host/relays/relay_state_files.h"

namespace quillomar::host {

/// The relays' addresses from the last DNS lookup, by region.
using PopAddresses = std::map<std::string, std::expected<base::SocketAddress, std::string>>;

/// Registers the host with its relays and handles their answers. Not thread-safe. Use only in the daemon's
/// receive loop.
class Registrations {
 public:
    Registrations(RelayMessageSender& sender, AdmissionMaterialTable& materials)
        : sender_(sender), materials_(materials) {}

    /// Starts a full round: registers with every relay, except those that still have to answer the previous
    /// probe.
    void register_with(const std::vector<PopEntry>& pops, const AdmissionDocuments& material,
                       PopAddresses addresses, Instant now);
    /// Like register_with(), but uses the addresses from the last lookup.
    void register_again(const std::vector<PopEntry>& pops, const AdmissionDocuments& material, Instant now);
    /// Repeats single registrations between the full rounds, for relays that don't answer or have just
    /// received new material.
    void repeat_due_registrations(const std::vector<PopEntry>& pops, const AdmissionDocuments& material,
                                  Instant now);

    /// Handles a relay's answer. `registered` is false if the host must not register at the moment. Errors
    /// are lines for the log.
    Outcome<std::string> on_status(const ReceivedFrame& received, const std::vector<PopEntry>& pops,
                                   bool registered, Instant now);

    /// Returns the relay that sends from this address, or nullptr.
    const PopEntry* find_pop_by_address(const std::vector<PopEntry>& pops,
                                        const base::SocketAddress& source) const;

 private:
    struct Slot {
        RegistrationExchange exchange;
        std::string outcome;
    };

    void send_registration(const PopEntry& pop, const AdmissionDocuments& material, Instant now);
    void register_v4(const PopEntry& pop, const AdmissionDocuments& material);
    void register_v5(const PopEntry& pop, Instant now);
    Outcome<std::string> send_v5(const PopEntry& pop,
                                 const std::optional<protocol::RegistrationCookie>& cookie, Instant now);
    Outcome<std::string> check_regstatus(const protocol::RegStatus& status, const PopEntry& pop) const;

    /// Fills in the host, the relay and the current time, with a nonce that is higher than all previous ones.
    void fill_common_fields(protocol::HostRegistration& registration, const PopEntry& pop);
    std::expected<base::SocketAddress, std::string> address_of(const PopEntry& pop) const;
    /// Logs the relay's new state if it differs from the last one.
    void record(const PopEntry& pop, std::string_view code, std::string_view detail);

    RelayMessageSender& sender_;
    AdmissionMaterialTable& materials_;
    PopAddresses addresses_;
    std::unordered_map<std::string, Slot> slots_;  // by region
    PersistentNonce nonces_{PersistentNonce::kRegistrations};
};

}  // namespace quillomar::host
