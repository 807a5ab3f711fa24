#pragma once

#include <unordered_map>

#include "host/relays/host_voice.h"
#include "host/relays/material_table.h"
#include "host/relays/pop_entry.h"
#include "host/relays/registration_exchange.h"
#include "host/relays/relay_state_files.h"

namespace quillomar::host {

/// The addresses of relays, as they were looked up last.
using PopAddresses = std::map<std::string, std::expected<base::SocketAddress, std::string>>;

/// Registers the host with its relays, and hears what they say to it. Belongs to the daemon's receive loop.
class Registrations {
 public:
    Registrations(HostVoice& voice, MaterialTable& materials) : voice_(voice), materials_(materials) {}

    /// A full round: every relay gets a registration, unless it has yet to answer the last one.
    void register_with(const std::vector<PopEntry>& pops, const HeldMaterial& material,
                       PopAddresses addresses, Instant now);
    /// The same at the addresses that are known already.
    void register_again(const std::vector<PopEntry>& pops, const HeldMaterial& material, Instant now);
    /// Between the full rounds: those that are silent, and those that have just taken new material.
    void repeat_where_due(const std::vector<PopEntry>& pops, const HeldMaterial& material, Instant now);

    /// A relay's answer; the error is a line for the log. `registered`: whether the host registers at all
    /// now.
    Outcome<std::string> on_status(const ReceivedFrame& received, const std::vector<PopEntry>& pops,
                                   bool registered, Instant now);

    /// The relay that sends from this address.
    const PopEntry* find_pop_by_address(const std::vector<PopEntry>& pops,
                                        const base::SocketAddress& source) const;

 private:
    struct Slot {
        RegistrationExchange exchange;
        std::string outcome;
    };

    void send_registration(const PopEntry& pop, const HeldMaterial& material, Instant now);
    void register_v4(const PopEntry& pop, const HeldMaterial& material);
    void register_v5(const PopEntry& pop, Instant now);
    Outcome<std::string> send_v5(const PopEntry& pop,
                                 const std::optional<protocol::RegistrationCookie>& cookie, Instant now);
    Outcome<std::string> check_regstatus(const protocol::RegStatus& status, const PopEntry& pop) const;

    /// Names the host, the relay and the moment, with a nonce above all former ones.
    void fill(protocol::HostRegistration& registration, const PopEntry& pop);
    std::expected<base::SocketAddress, std::string> address_of(const PopEntry& pop) const;
    /// Logs what has become of a relay, when that is something else than before.
    void record(const PopEntry& pop, std::string_view code, std::string_view detail);

    HostVoice& voice_;
    MaterialTable& materials_;
    PopAddresses addresses_;
    std::unordered_map<std::string, Slot> slots_;  // by the relay's name
    KeptNonce nonces_{KeptNonce::kRegistrations};
};

}  // namespace quillomar::host
