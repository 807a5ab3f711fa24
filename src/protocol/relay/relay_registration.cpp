/*
 * Reads host registrations of versions 2 to 5, writes versions 4 and 5, and builds the data that
 * the registration signatures cover. A caller picks the decoder with the is_registration
 * functions, which look only at the tag. Version 4 carries the whole admission material, version 5
 * only its digest and, in its bound form, a cookie. The preimages have tags of their own and leave
 * out the peer record signature. Decoders check the form of a message, not its signatures.
 */
#include "protocol/relay/relay_registration.h"

#include "protocol/relay/snapshot_field.h"

namespace quillomar::protocol {
namespace {

constexpr std::string_view kTagV2 = "ZQRELAY-REGISTER-v2";
constexpr std::string_view kTagV3 = "ZQRELAY-REGISTER-v3";
constexpr std::string_view kTagV4 = "ZQRELAY-REGISTER-v4";
constexpr std::string_view kProbeTag = "ZQRELAY-REG-v5-probe";
constexpr std::string_view kBoundTag = "ZQRELAY-REG-v5-bound";

constexpr std::size_t kMaxSnapshotFieldLen = 65536;
constexpr std::size_t kMaxBindingLen = 8192;

// Writes the fields that versions 4 and 5 and all the preimages begin with. Messages of versions 2
// and 3 can't use it, because their texts have length bytes instead of 32-bit lengths.
void write_head(RelayWriter& out, const HostRegistration& registration) {
    out.long_text(registration.host_id).bytes(registration.host_public_key);
    out.u64(registration.timestamp_us).u64(registration.nonce).long_text(registration.region);
}

// Reads only the fields between host id and region, since the encoding of those two texts depends
// on the version.
void read_key_and_time(ByteCursor& in, HostRegistration& registration) {
    registration.host_public_key = in.array<32>("short pubkey");
    registration.timestamp_us = in.u64("short timestamp");
    registration.nonce = in.u64("short nonce");
}

void read_signatures(ByteCursor& in, HostRegistration& registration) {
    registration.registration_signature = in.array<64>("short signature");
    registration.peer_record_signature = in.array<64>("short peer record signature");
}

}  // namespace

bool is_registration_v2_v3(ByteView payload) { return has_tag(payload, kTagV2) || has_tag(payload, kTagV3); }
bool is_registration_v4(ByteView payload) { return has_tag(payload, kTagV4); }
bool is_registration_v5(ByteView payload) {
    return has_tag(payload, kProbeTag) || has_tag(payload, kBoundTag);
}

std::expected<RelayRegistration, RelayDecodeError> decode_registration_v2_v3(ByteView payload) {
    ByteCursor in(payload);
    RelayRegistration registration;
    registration.version_3 = has_tag(payload, kTagV3);
    // Any tag other than that of version 3 is checked against version 2, so an unknown message
    // fails with "bad v2 tag".
    in.tag(registration.version_3 ? kTagV3 : kTagV2, "bad v2 tag");
    registration.host_id = in.short_text("host_id");
    read_key_and_time(in, registration);
    registration.region = in.short_text("region");
    read_signatures(in, registration);
    if (registration.version_3) {
        std::size_t count = in.u16("short trusted controller count");
        // Stops at the first missing key. Otherwise a count of 65535 with no keys behind it would
        // append 65535 empty keys before finish() reports the error.
        for (std::size_t i = 0; i < count && !in.failed(); ++i) {
            registration.trusted_controller_keys.push_back(in.array<32>("short trusted controller key"));
        }
    }
    return in.finish<RelayDecodeError>(std::move(registration), "trailing bytes");
}

Bytes registration_v2_v3_preimage(const RelayRegistration& registration) {
    RelayWriter out(registration.version_3 ? "ZQRELAY-REG-bound-v3" : "ZQRELAY-REG-bound-v2");
    write_head(out, registration);
    if (registration.version_3) {
        // The count has 16 bits, so the list must have at most 65535 keys. A decoded registration
        // always meets this.
        out.u16(static_cast<std::uint16_t>(registration.trusted_controller_keys.size()));
        for (const auto& key : registration.trusted_controller_keys) out.bytes(key);
    }
    return out.take();
}

std::expected<Bytes, std::string> build_v4_registration(const RelayRegistrationV4& registration) {
    const AdmissionMaterial& material = registration.material;
    RelayWriter out(kTagV4);
    // The writer keeps this error while the remaining fields are written, and finish() returns it
    // instead of the message.
    if (material.host_binding.size() > kMaxBindingLen) out.refuse("host binding too long");
    write_head(out, registration);
    out.long_bytes(encode_snapshot_field(material.snapshot));
    out.bytes(material.snapshot_signer).bytes(material.snapshot_signature);
    out.long_bytes(material.host_binding).bytes(material.host_binding_signature);
    out.bytes(registration.registration_signature).bytes(registration.peer_record_signature);
    return out.finish();
}

std::expected<RelayRegistrationV4, std::string> decode_registration_v4(ByteView payload) {
    ByteCursor in(payload);
    RelayRegistrationV4 registration;
    AdmissionMaterial& material = registration.material;
    in.tag(kTagV4, "bad v4 tag");
    registration.host_id = in.long_text("host_id");
    read_key_and_time(in, registration);
    registration.region = in.long_text("region");
    // The limit applies to the encoded field, not to the snapshot that comes out of it.
    ByteView snapshot_field = in.long_bytes("snapshot", kMaxSnapshotFieldLen);
    // After a failed read the field is empty, and decoding it could replace the first error with a
    // misleading one. An error from the snapshot itself returns at once, before the later fields
    // are read.
    if (!in.failed()) {
        auto snapshot = decode_snapshot_field(snapshot_field);
        if (!snapshot) return fail(std::move(snapshot).error());
        material.snapshot = *std::move(snapshot);
    }
    material.snapshot_signer = in.array<60>("short snapshot signer pubkey");
    material.snapshot_signature = in.array<64>("short snapshot signature");
    // The cursor returns a view into the payload, so the binding is copied to outlive it. A length
    // above 8192 is reported as "short host binding".
    material.host_binding = to_bytes(in.long_bytes("host binding", kMaxBindingLen));
    material.host_binding_signature = in.array<64>("short host binding signature");
    read_signatures(in, registration);
    return in.finish(std::move(registration), "trailing bytes");
}

// Covers the snapshot and the binding through their hashes, which keeps the signed data small, and
// the other parts of the material directly. The snapshot is hashed in its decoded form, so the
// encoding of the field doesn't affect the signature.
Bytes registration_v4_preimage(const RelayRegistrationV4& registration) {
    const crypto::CryptoSuite& suite = crypto::default_suite();
    const AdmissionMaterial& material = registration.material;
    RelayWriter out("ZQRELAY-REG-bound-v4");
    write_head(out, registration);
    out.bytes(suite.transcript_hash(material.snapshot)).bytes(material.snapshot_signer);
    out.bytes(material.snapshot_signature).bytes(suite.transcript_hash(material.host_binding));
    return out.bytes(material.host_binding_signature).take();
}

// The cookie alone decides between the two forms. With a host id of 64 characters and the region
// "eu", a probe has 20 + 68 + 32 + 16 + 6 + 32 + 128 = 302 bytes, and a bound registration 16
// more.
Bytes build_v5_registration(const RegistrationV5& registration) {
    RelayWriter out(registration.cookie ? kBoundTag : kProbeTag);
    write_head(out, registration);
    out.bytes(registration.material_digest);
    if (registration.cookie) out.bytes(*registration.cookie);
    return out.bytes(registration.registration_signature).bytes(registration.peer_record_signature).take();
}

std::expected<RegistrationV5, RegistrationV5Error> decode_registration_v5(ByteView payload) {
    if (!is_registration_v5(payload)) return fail(RegistrationV5Error::NotV5);
    // Skips the tag of either form, which works because both have 20 bytes. A new tag must keep
    // that length or be skipped separately.
    ByteCursor in(payload.subspan(kProbeTag.size()));
    RegistrationV5 registration;
    registration.host_id = in.read_string();
    read_key_and_time(in, registration);
    registration.region = in.read_string();
    registration.material_digest = in.array<32>();
    // The tag tells whether there is a cookie; no flag byte does. A probe that contains one anyway
    // fails, because its extra 16 bytes are left over at the end.
    if (has_tag(payload, kBoundTag)) registration.cookie = in.array<16>();
    read_signatures(in, registration);
    return in.finish<RegistrationV5Error>(std::move(registration));
}

Bytes registration_v5_preimage(const RegistrationV5& registration) {
    // The two forms are signed under different tags, so the signature of a probe doesn't fit a
    // bound registration, and the host must sign again once it has the cookie.
    RelayWriter out(registration.cookie ? "ZQRELAY-REG-bound-v5" : "ZQRELAY-REG-probe-v5");
    write_head(out, registration);
    out.bytes(registration.material_digest);
    if (registration.cookie) out.bytes(*registration.cookie);
    return out.take();
}

}  // namespace quillomar::protocol
