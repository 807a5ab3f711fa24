#include "protocol/relay/registration_status.h"

namespace quillomar::protocol {
namespace {

constexpr std::string_view kTag = "ZQRELAY-REGSTATUS-v1";

void write_fields(RelayWriter& out, const RegStatus& status) {
    out.u64(status.connection_id).long_text(status.region).u8(static_cast<std::uint8_t>(status.status));
    out.long_bytes(status.cookie ? ByteView(*status.cookie) : ByteView());
    out.u64(status.timestamp_us).u64(status.nonce);
}

std::optional<RegistrationCookie> read_cookie(ByteCursor& in) {
    std::uint32_t length = in.u32();
    if (length == 0) return std::nullopt;
    if (length != std::tuple_size_v<RegistrationCookie>) in.refuse();
    return in.array<16>();
}

}  // namespace

Bytes regstatus_bound_preimage_v1(const RegStatus& status) {
    RelayWriter out("ZQRELAY-REGSTATUS-bound-v1");
    write_fields(out, status);
    return out.take();
}

Bytes encode_regstatus_v1(const RegStatus& status) {
    RelayWriter out(kTag);
    write_fields(out, status);
    return out.bytes(status.signature).take();
}

std::expected<RegStatus, RegistrationV5Error> parse_regstatus_v1(ByteView payload) {
    if (!has_tag(payload, kTag)) return fail(RegistrationV5Error::NotV5);
    ByteCursor in(payload.subspan(kTag.size()));
    RegStatus status;
    status.connection_id = in.u64();
    status.region = in.read_string();
    if (const auto code = base::enumerator<RegStatusCode>(in.u8())) {
        status.status = *code;
    } else {
        in.refuse();
    }
    status.cookie = read_cookie(in);
    status.timestamp_us = in.u64();
    status.nonce = in.u64();
    status.signature = in.array<64>();
    return in.finish<RegistrationV5Error>(std::move(status));
}

}  // namespace quillomar::protocol
