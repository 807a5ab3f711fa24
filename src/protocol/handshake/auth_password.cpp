#include "protocol/handshake/auth_password.h"

#include <limits>

#include "base/result.h"

namespace quillomar::protocol {
namespace {

using namespace std::string_view_literals;

constexpr std::string_view kSubmitTag = "ZQ-AUTHPW-v1";
constexpr std::string_view kResultTag = "ZQ-AUTHPW-RESULT-v1";
constexpr std::size_t kSubmitHeaderLen = 15;
constexpr std::size_t kResultLen = 28;
constexpr std::size_t kMaxPasswordLen = 1024;

}  // namespace

std::expected<crypto::SecretBuffer, std::string_view> encode_auth_password_submit(
    const AuthPasswordSubmit& submit) {
    std::size_t length = submit.password.size();
    if (length > std::numeric_limits<std::uint16_t>::max()) return fail("password length out of range"sv);
    crypto::SecretBuffer out;
    out.reserve(kSubmitHeaderLen + length);
    out.insert(out.end(), kSubmitTag.begin(), kSubmitTag.end());
    out.push_back(submit.flags);
    out.push_back(static_cast<std::uint8_t>(length >> 8));
    out.push_back(static_cast<std::uint8_t>(length));
    out.insert(out.end(), submit.password.begin(), submit.password.end());
    return out;
}

std::expected<AuthPasswordSubmit, std::string_view> parse_auth_password_submit(ByteView payload) {
    base::ByteReader reader(payload);
    if (payload.size() < kSubmitHeaderLen || text_of(reader.take(kSubmitTag.size())) != kSubmitTag) {
        return fail("bad tag/too short"sv);
    }
    std::uint8_t flags = reader.u8();
    if (flags > 1) return fail("unknown flags"sv);
    std::size_t length = reader.u16();
    if (length != reader.remaining()) return fail("length mismatch"sv);
    if (length == 0 || length > kMaxPasswordLen) return fail("password length out of range"sv);
    ByteView password = reader.rest();
    return AuthPasswordSubmit{flags, {password.begin(), password.end()}};
}

Bytes encode_auth_password_result(const AuthPasswordResult& result) {
    bool locked_out = result.code == AuthPasswordResult::Code::LockedOut;
    Bytes out;
    out.reserve(kResultLen);
    base::ByteWriter(out)
        .text(kResultTag)
        .u8(static_cast<std::uint8_t>(result.code))
        .u64(locked_out ? result.retry_after_ms : 0);
    return out;
}

std::expected<AuthPasswordResult, std::string_view> parse_auth_password_result(ByteView payload) {
    base::ByteReader reader(payload);
    if (payload.size() != kResultLen || text_of(reader.take(kResultTag.size())) != kResultTag) {
        return fail("bad result tag/length"sv);
    }
    auto code = static_cast<AuthPasswordResult::Code>(reader.u8());
    std::uint64_t retry_after_ms = reader.u64();
    switch (code) {
        case AuthPasswordResult::Code::Accepted:
        case AuthPasswordResult::Code::Denied:
            if (retry_after_ms != 0) break;
            [[fallthrough]];
        case AuthPasswordResult::Code::LockedOut: return AuthPasswordResult{code, retry_after_ms};
    }
    return fail("unknown result code"sv);
}

}  // namespace quillomar::protocol
