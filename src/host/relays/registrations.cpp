#include "host/relays/registrations.h"

#include <fmt/format.h>

#include <algorithm>

#include "protocol/relay/peer_record.h"

namespace quillomar::host {
namespace {

using protocol::RegStatusCode;

constexpr std::string_view kV5 = "registration_v5";

struct StatusTexts {
    std::string_view code;
    std::string_view detail;
};
StatusTexts texts_of(RegStatusCode status) {
    switch (status) {
        using enum RegStatusCode;
        case RendezvousOk: return {"rendezvous_ok", "rendezvous_ok"};
        case MaterialRequired:
            return {"material_required",
                    "material_required — 将在下一条 challenge 绑定的 TCP attach 上重新推送"};
        case AdmissionDenied:
            return {"admission_denied", "admission_denied — 绑定验证前不披露细节；请查看 POP 日志"};
        case CookieRequired: break;
    }
    return {"cookie_required", "cookie_required — 立即发送 v5 bound"};
}

}  // namespace

void Registrations::register_with(const std::vector<PopEntry>& pops, const AdmissionDocuments& material,
                                  PopAddresses addresses, Instant now) {
    addresses_ = std::move(addresses);
    register_again(pops, material, now);
}

void Registrations::register_again(const std::vector<PopEntry>& pops, const AdmissionDocuments& material,
                                   Instant now) {
    for (const PopEntry& pop : pops) {
        (void)materials_.take_reregistration(pop.name);  // this registration fulfils the request
        send_registration(pop, material, now);
    }
}

void Registrations::repeat_due_registrations(const std::vector<PopEntry>& pops,
                                             const AdmissionDocuments& material, Instant now) {
    for (const PopEntry& pop : pops) {
        if (materials_.take_reregistration(pop.name) || slots_[pop.name].exchange.resend_due(now))
            send_registration(pop, material, now);
    }
}

void Registrations::send_registration(const PopEntry& pop, const AdmissionDocuments& material, Instant now) {
    if (pop.can(kV5)) {
        register_v5(pop, now);
    } else {
        register_v4(pop, material);
    }
}

// Version 5

void Registrations::register_v5(const PopEntry& pop, Instant now) {
    RegistrationExchange& exchange = slots_[pop.name].exchange;
    const std::uint32_t silent_before = exchange.silent_rounds();
    const auto step = exchange.next(now);
    if (exchange.silent_rounds() != silent_before) {
        record(pop, "v5_silent",
               fmt::format("v5 无 REGSTATUS (连续 {} 次)，继续用 v5 重发 (不回退 v4)",
                           exchange.silent_rounds()));
    }
    if (step == RegistrationExchange::Step::Wait) return;
    const bool probe = step == RegistrationExchange::Step::Probe;
    if (const auto sent = send_v5(pop, probe ? std::nullopt : exchange.cookie(), now); !sent) {
        record(pop, "v5_send_failed", "v5 发送失败: " + sent.error());
    } else if (probe && exchange.silent_rounds() == 0) {  // otherwise each repetition would be logged
        record(pop, "v5_probe", "已发送 v5 probe，等待 REGSTATUS cookie");
    }
}

Outcome<std::string> Registrations::send_v5(const PopEntry& pop,
                                            const std::optional<protocol::RegistrationCookie>& cookie,
                                            Instant now) {
    TRY(const base::SocketAddress address, address_of(pop));
    protocol::RegistrationV5 registration;
    fill_common_fields(registration, pop);
    registration.material_digest = materials_.acknowledged_digest(pop.name, base::unix_time_ms());
    registration.cookie = cookie;
    registration.registration_signature = sender_.sign(protocol::registration_v5_preimage(registration));
    if (const auto sent = sender_.send(protocol::build_v5_registration(registration), address); !sent) {
        return fail(fmt::format("send v5 registration to {}: {}", address.text(), base::debug(sent.error())));
    }
    slots_[pop.name].exchange.sent(registration, now);
    return {};
}

Outcome<std::string> Registrations::on_status(const ReceivedFrame& received,
                                              const std::vector<PopEntry>& pops, bool registered,
                                              Instant now) {
    const std::string from = received.source.text();
    const auto status = protocol::parse_regstatus_v1(received.frame.payload);
    if (!status)
        return fail(
            fmt::format("[register] malformed REGSTATUS from {}: {}", from, base::debug(status.error())));
    const PopEntry* pop = find_pop_by_address(pops, received.source);
    if (!pop || pop->name != status->region)
        return fail(fmt::format("[register] REGSTATUS from unconfigured POP {} rejected", from));
    const auto reject = [&](std::string_view reason) {
        return fail(fmt::format("[register] {}: REGSTATUS rejected: {}", pop->lower_case_name(), reason));
    };
    if (const auto checked = check_regstatus(*status, *pop); !checked) return reject(checked.error());
    RegistrationExchange& exchange = slots_[pop->name].exchange;
    if (!exchange.awaits(status->nonce)) return reject("nonce does not match current registration");

    if (status->status != RegStatusCode::CookieRequired) materials_.registered(pop->name);
    if (status->status == RegStatusCode::MaterialRequired)
        materials_.forget_acknowledged(pop->name, exchange.sent_digest());
    const bool new_cookie = exchange.answered(*status);
    const bool routine =
        status->status == RegStatusCode::MaterialRequired && materials_.is_next_push_routine(pop->name, now);
    if (!routine) record(*pop, texts_of(status->status).code, texts_of(status->status).detail);
    if (!new_cookie || !registered) return {};
    if (const auto sent = send_v5(*pop, exchange.cookie(), now); !sent)
        record(*pop, "v5_bound_send_failed", "v5 bound 发送失败: " + sent.error());
    return {};
}

Outcome<std::string> Registrations::check_regstatus(const protocol::RegStatus& status,
                                                    const PopEntry& pop) const {
    if (!pop.key) return fail(std::string("no pinned ed25519_pubkey"));
    if (status.connection_id != sender_.connection_id()) return fail(std::string("cid mismatch"));
    if (status.cookie.has_value() != (status.status == RegStatusCode::CookieRequired))
        return fail(std::string("cookie/status mismatch"));
    if (const auto late = check_message_time(status.timestamp_us, base::unix_time_us()); !late.empty())
        return fail(std::string(late));
    const auto genuine = crypto::default_suite().ed25519_verify(
        *pop.key, protocol::regstatus_bound_preimage_v1(status), status.signature);
    return genuine ? Outcome<std::string>() : fail(std::string("bad POP signature"));
}

// Version 4

void Registrations::register_v4(const PopEntry& pop, const AdmissionDocuments& material) {
    record(pop, "v4_no_v5_capability", "POP 未广告 registration_v5，使用 v4");
    protocol::RelayRegistrationV4 registration;
    fill_common_fields(registration, pop);
    registration.material = material.content;
    registration.registration_signature = sender_.sign(protocol::registration_v4_preimage(registration));
    const auto message = protocol::build_v4_registration(registration);
    if (!message)
        return record(pop, "v4_send_failed",
                      fmt::format("v4 发送失败 ({}): {}", pop.address, message.error()));

    const std::size_t frame_len = protocol::relay_frame(0, {}).encode()->size() + message->size();
    if (frame_len > protocol::Frame::kMaxLen) {
        return record(pop, "v4_oversized",
                      fmt::format("v4 注册帧 {} 字节 > 上限 {}, 这台主机必须升级才能用 v4", frame_len,
                                  protocol::Frame::kMaxLen));
    }
    const auto address = address_of(pop);
    if (!address) return fmt::print(stderr, "{}\n", address.error());
    const auto sent = sender_.send(*message, *address);
    if (sent) return record(pop, "v4_sent", fmt::format("已发送 v4 注册到 {}", address->text()));
    record(pop, "v4_send_failed",
           fmt::format("v4 发送失败 ({}): {}", address->text(), base::debug(sent.error())));
}

// Both versions

void Registrations::fill_common_fields(protocol::HostRegistration& registration, const PopEntry& pop) {
    registration.host_id = sender_.host_id();
    registration.host_public_key = sender_.public_key();
    registration.timestamp_us = sender_.now_us();
    registration.nonce = nonces_.next(registration.timestamp_us);
    registration.region = pop.name;
    const protocol::PeerRecord record{protocol::peer_id_of(sender_.connection_id()),
                                      sender_.public_key(),
                                      pop.name,
                                      pop.relay_addr,
                                      std::nullopt,
                                      registration.nonce,
                                      {}};
    registration.peer_record_signature = sender_.sign(bytes_of(protocol::pop_peer_record_v2(record)));
}

std::expected<base::SocketAddress, std::string> Registrations::address_of(const PopEntry& pop) const {
    const auto found = addresses_.find(pop.name);
    if (found == addresses_.end()) return fail(fmt::format("resolve {}: no address", pop.address));
    return found->second;
}

const PopEntry* Registrations::find_pop_by_address(const std::vector<PopEntry>& pops,
                                                   const base::SocketAddress& source) const {
    const auto found = std::find_if(pops.begin(), pops.end(), [&](const PopEntry& pop) {
        return pop.relay_addr == source || address_of(pop) == source;
    });
    return found == pops.end() ? nullptr : &*found;
}

void Registrations::record(const PopEntry& pop, std::string_view code, std::string_view detail) {
    std::string& outcome = slots_[pop.name].outcome;
    if (outcome == code) return;
    outcome = code;
    fmt::print("[register] {}: {}\n", pop.lower_case_name(), detail);
}

}  // namespace quillomar::host
