#include "protocol/handshake/enveloped_handshake.h"

#include <optional>

#include "base/result.h"

namespace quillomar::protocol::enveloped {

using namespace handshake_wire_error;

namespace {

constexpr std::size_t kEnvelopeLen = 4;

/// Reads the fields of a body in order. Remembers the first error. Reads after an error return zeros.
class Cursor {
 public:
    explicit Cursor(ByteView body) : reader_(body) {}

    std::uint8_t take_u8(std::string_view field) { return need(1, field) ? reader_.u8() : 0; }
    std::uint16_t take_u16(std::string_view field) { return need(2, field) ? reader_.u16() : 0; }
    std::uint64_t take_u64(std::string_view field) { return need(8, field) ? reader_.u64() : 0; }

    template <std::size_t N>
    void take_fixed(std::string_view field, std::array<std::uint8_t, N>& out) {
        if (need(N, field)) out = reader_.array<N>();
    }

    Bytes take_var_u16(std::string_view field, std::size_t max) {
        const std::size_t length = take_u16(field);
        if (length > max) refuse(OutOfRange{field, length, max});
        if (!need(length, field)) return {};
        const ByteView bytes = reader_.take(length);
        return {bytes.begin(), bytes.end()};
    }

    std::vector<std::uint16_t> take_ids(std::string_view count_field, std::size_t max,
                                        std::string_view field) {
        const std::size_t count = take_u16(count_field);
        if (count == 0 || count > max) refuse(OutOfRange{count_field, count, max});
        std::vector<std::uint16_t> ids;
        while (!error_ && ids.size() < count) ids.push_back(take_u16(field));
        return ids;
    }

    void refuse(HandshakeWireError error) {
        if (!error_) error_ = error;
    }

    /// Returns the record, or an error if a field was invalid or bytes are left.
    template <typename Record>
    Decoded<Record> finish(Record record) {
        if (reader_.remaining() > 0) refuse(TrailingBytes{reader_.remaining()});
        if (error_) return fail(*error_);
        return record;
    }

 private:
    bool need(std::size_t count, std::string_view field) {
        if (count > reader_.remaining()) refuse(Truncated{count, reader_.remaining(), field});
        return !error_;
    }

    base::ByteReader reader_;
    std::optional<HandshakeWireError> error_;
};

}  // namespace

Decoded<ClientHello> ClientHello::decode_body(ByteView body) {
    constexpr std::size_t kMinProofLen = 32;
    Cursor cursor(body);
    ClientHello hello{};
    hello.proto_version_min = cursor.take_u8("proto_version_min");
    hello.proto_version_max = cursor.take_u8("proto_version_max");
    hello.frame_version = cursor.take_u8("frame_version");
    if (std::uint8_t reserved = cursor.take_u8("reserved3")) cursor.refuse(ReservedNonZero{reserved});
    cursor.take_fixed("controller_nonce", hello.controller_nonce);
    hello.suite_ids = cursor.take_ids("suite_count", 64, "suite_id");
    hello.aead_ids = cursor.take_ids("aead_count", 16, "aead_id");
    hello.pop_id = cursor.take_var_u16("pop_id", 64);
    hello.pop_trust_epoch = cursor.take_u64("pop_trust_epoch");
    hello.tenant_scope_handle = cursor.take_var_u16("tenant_scope_handle", 128);
    cursor.take_fixed("grant_hash", hello.grant_hash);
    cursor.take_fixed("controller_reg_hash", hello.controller_reg_hash);
    hello.controller_device_key_id = cursor.take_var_u16("controller_device_key_id", 64);
    cursor.take_fixed("controller_x25519_pub", hello.controller_x25519_pub);
    hello.token_challenge_id = cursor.take_var_u16("token_challenge_id", 64);
    hello.token_binding_proof = cursor.take_var_u16("token_binding_proof", 128);
    if (hello.token_binding_proof.size() < kMinProofLen) {
        cursor.refuse(BelowMinimum{"token_binding_proof", "below v1 minimum"});
    }
    return cursor.finish(std::move(hello));
}

Decoded<HostHello> HostHello::decode_body(ByteView body) {
    Cursor cursor(body);
    HostHello hello{};
    hello.selected_suite_id = cursor.take_u16("selected_suite_id");
    hello.selected_proto_version = cursor.take_u8("selected_proto_version");
    hello.selected_frame_version = cursor.take_u8("selected_frame_version");
    hello.selected_aead_id = cursor.take_u16("selected_aead_id");
    cursor.take_fixed("host_nonce", hello.host_nonce);
    cursor.take_fixed("host_x25519_pub", hello.host_x25519_pub);
    cursor.take_fixed("host_mlkem768_pub", hello.host_mlkem768_pub);
    cursor.take_fixed("host_reg_hash", hello.host_reg_hash);
    hello.host_device_key_id = cursor.take_var_u16("host_device_key_id", 64);
    cursor.take_fixed("capability_hash", hello.capability_hash);
    return cursor.finish(std::move(hello));
}

Decoded<ClientAuth> ClientAuth::decode_body(ByteView body) {
    Cursor cursor(body);
    ClientAuth auth{};
    cursor.take_fixed("mlkem_ciphertext", auth.mlkem_ciphertext);
    cursor.take_fixed("controller_device_sig", auth.controller_device_sig);
    auth.grant_binding_proof = cursor.take_var_u16("grant_binding_proof", 256);
    return cursor.finish(std::move(auth));
}

Decoded<HostAuth> HostAuth::decode_body(ByteView body) {
    Cursor cursor(body);
    HostAuth auth{};
    cursor.take_fixed("host_device_sig", auth.host_device_sig);
    auth.reg_freshness_proof = cursor.take_var_u16("reg_freshness_proof", 256);
    return cursor.finish(std::move(auth));
}

Decoded<Finished> Finished::decode_body(ByteView body) {
    Cursor cursor(body);
    Finished finished{};
    cursor.take_fixed("aead_body", finished.aead_body);
    return cursor.finish(finished);
}

Decoded<HandshakeMessage> HandshakeMessage::decode(ByteView message) {
    if (message.size() < kEnvelopeLen) return fail(Truncated{kEnvelopeLen, message.size(), "envelope"});
    base::ByteReader reader(message);
    const std::uint8_t type = reader.u8();
    const std::uint8_t reserved = reader.u8();
    const std::size_t length = reader.u16();
    if (reserved != 0) return fail(ReservedNonZero{reserved});
    if (length != reader.remaining()) return fail(LengthMismatch{length, reader.remaining()});

    const ByteView body = reader.rest();
    auto wrap = [](auto decoded) -> Decoded<HandshakeMessage> {
        if (!decoded) return fail(decoded.error());
        return HandshakeMessage{*std::move(decoded)};
    };
    switch (static_cast<HandshakeMessageType>(type)) {
        case HandshakeMessageType::ClientHello: return wrap(ClientHello::decode_body(body));
        case HandshakeMessageType::HostHello: return wrap(HostHello::decode_body(body));
        case HandshakeMessageType::ClientAuth: return wrap(ClientAuth::decode_body(body));
        case HandshakeMessageType::HostAuth: return wrap(HostAuth::decode_body(body));
        case HandshakeMessageType::Finished: return wrap(Finished::decode_body(body));
    }
    return fail(UnknownMessageType{type});
}

}  // namespace quillomar::protocol::enveloped
