#include "host/relays/attach_setup.h"

#include <fmt/format.h>

#include "base/hex.h"
#include "protocol/relay/relay_attach.h"
#include "protocol/relay/relay_frame.h"
#include "protocol/relay/relay_texts.h"

namespace quillomar::host {
namespace {

constexpr Duration kConnectTimeout = 10s;
constexpr Duration kWriteTimeout = 15s;
constexpr Duration kChallengeTimeout = 90s;
constexpr auto kKeepalive = 5s;

std::string text(const base::IoError& error) { return error.message(); }

class Setup {
 public:
    Setup(const PopEntry& pop, const AttachContext& context, std::shared_ptr<AttachStream> stream)
        : pop_(pop), context_(context), stream_(std::move(stream)) {
        static_cast<protocol::TcpAttachChallengeRequest&>(attach_) = {
            context.connection_id(), context.host->device_id, "host", pop.name, *pop.relay_tcp_addr};
    }

    Outcome<std::string> attach() {
        const std::uint64_t now_us = context_.clock->now_us();
        attach_.timestamp_us = now_us;
        attach_.nonce = context_.nonces->next(now_us);
        attach_.signature = sign(protocol::tcp_attach_preimage(attach_, attach_.timestamp_us, attach_.nonce));
        TRY(Bytes message, protocol::encode_tcp_attach_v1(attach_));
        TRY_DO(send(std::move(message), now_us));
        if (!routine_) {
            fmt::print("[daemon][tcp] signed host attach sent region={} cid={} relay_tcp_addr={}\n",
                       pop_.name, protocol::cid_text(context_.connection_id()), pop_.relay_tcp_addr->text());
        }
        return {};
    }

    /// Sends the admission material to the relay. Calls attach() before the material itself is sent.
    Outcome<std::string> push(const AdmissionMaterialTable::Material& announced,
                              const std::stop_token& stop) {
        routine_ = context_.materials->is_next_push_routine(pop_.name, base::monotonic_now());
        TRY(Bytes request, protocol::encode_tcp_attach_chreq_v1(attach_));
        TRY_DO(send(std::move(request), 0));
        TRY(const auto answer, stream_->read_setup_frame(base::monotonic_now() + kChallengeTimeout, stop));
        const auto challenge = protocol::parse_tcp_attach_challenge_v1(answer.payload);
        if (!challenge) return fail("bad attach challenge: " + challenge.error());
        const auto material = context_.materials->choose_push(pop_.name, announced, base::unix_time_ms());
        if (!material) {
            return fail(std::string(
                "announced material is no longer fresh enough to push; challenge abandoned before "
                "attaching"));
        }
        TRY_DO(attach());
        TRY_DO(send_header(*material, challenge->challenge_nonce));
        const auto envelope = protocol::encode_admission_envelope(material->content);
        if (!envelope) return fail("write admission material envelope: " + base::debug(envelope.error()));
        if (const auto sent =
                stream_->write_all_with_deadline(*envelope, base::monotonic_now() + kWriteTimeout);
            !sent)
            return fail("write admission material envelope: " + text(sent.error()));
        if (!routine_) {
            fmt::print(
                "[register] {}: 已在 challenge 绑定的 TCP attach 上推送 admission material digest={}\n",
                pop_.lower_case_name(), base::to_hex(material->digest));
        }
        return {};
    }

 private:
    Outcome<std::string> send_header(const AdmissionDocuments& material, const protocol::Nonce32& challenge) {
        const std::uint64_t now_us = context_.clock->now_us();
        protocol::AdmissionMaterialPush push{context_.host->device_id,
                                             context_.host->public_key,
                                             now_us,
                                             context_.nonces->next(now_us),
                                             challenge,
                                             material.digest,
                                             {}};
        push.signature = sign(protocol::admission_material_push_preimage(push));
        return send(protocol::encode_admission_material_push(push), now_us);
    }

    crypto::Signature sign(ByteView message) const {
        return crypto::default_suite().ed25519_sign(context_.host->secret_key, message);
    }
    Outcome<std::string> send(Bytes message, std::uint64_t timestamp_us) const {
        protocol::Frame frame = protocol::relay_frame(context_.connection_id(), std::move(message));
        frame.timestamp_us = timestamp_us;
        const auto encoded = frame.encode();
        if (!encoded) return fail("tcp frame encode: " + base::debug(encoded.error()));
        return stream_->write_frame(*encoded, base::monotonic_now() + kWriteTimeout);
    }

    const PopEntry& pop_;
    const AttachContext& context_;
    const std::shared_ptr<AttachStream> stream_;
    protocol::TcpAttach attach_;
    bool routine_ = false;  ///< true if nothing is logged
};

}  // namespace

std::expected<std::shared_ptr<AttachStream>, std::string> open_attach(const PopEntry& pop,
                                                                      const AttachContext& context,
                                                                      const std::stop_token& stop) {
    const base::SocketAddress& address = *pop.relay_tcp_addr;
    auto connected = base::TcpStream::connect(address, kConnectTimeout, stop);
    if (!connected) return fail(fmt::format("connect {}: {}", address.text(), text(connected.error())));
    if (const auto set = connected->set_keepalive(kKeepalive, kKeepalive); !set)
        return fail("set TCP keepalive: " + text(set.error()));
    if (const auto set = connected->set_no_delay(true); !set)
        return fail("set TCP_NODELAY: " + text(set.error()));

    auto stream = std::make_shared<AttachStream>(*std::move(connected));
    Setup setup(pop, context, stream);
    const auto announced =
        pop.can("registration_v5")
            ? context.materials->begin_push(pop.name, base::monotonic_now(), base::unix_time_ms())
            : nullptr;
    TRY_DO(announced ? setup.push(announced, stop) : setup.attach());
    return stream;
}

}  // namespace quillomar::host
