#include "protocol/handshake/auth_password.h"

#include <gtest/gtest.h>

#include "base/debug_form.h"

namespace quillomar::protocol {
namespace {

using Code = AuthPasswordResult::Code;

Bytes submission(std::size_t length, std::uint8_t flags = 1) {
    auto encoded = encode_auth_password_submit({flags, crypto::SecretBuffer(length, 'x')}).value();
    return {encoded.begin(), encoded.end()};
}

std::string_view refusal(ByteView payload) { return parse_auth_password_submit(payload).error(); }

TEST(AuthPassword, SubmissionRoundTrips) {
    Bytes encoded = submission(1024);
    EXPECT_EQ(text_of(encoded).substr(0, 17), std::string_view("ZQ-AUTHPW-v1\x01\x04\x00xx", 17));
    auto submit = parse_auth_password_submit(encoded).value();
    EXPECT_EQ(submit.flags, 1);
    EXPECT_EQ(submit.password, crypto::SecretBuffer(1024, 'x'));
}

TEST(AuthPassword, MalformedSubmissionsAreRejected) {
    EXPECT_EQ(refusal(ByteView(submission(1)).first(14)), "bad tag/too short");
    Bytes other_tag = submission(1);
    other_tag[0] ^= 1;
    EXPECT_EQ(refusal(other_tag), "bad tag/too short");
    EXPECT_EQ(refusal(submission(1, 2)), "unknown flags");
    Bytes longer = submission(5);
    longer.push_back(0);
    EXPECT_EQ(refusal(longer), "length mismatch");
    EXPECT_EQ(refusal(submission(0)), "password length out of range");
    EXPECT_EQ(refusal(submission(1025)), "password length out of range");
    EXPECT_FALSE(encode_auth_password_submit({0, crypto::SecretBuffer(65536, 'x')}));
}

TEST(AuthPassword, ResultsRoundTrip) {
    for (AuthPasswordResult result : {AuthPasswordResult{Code::Accepted}, AuthPasswordResult{Code::Denied},
                                      AuthPasswordResult{Code::LockedOut, 90'000}}) {
        EXPECT_EQ(parse_auth_password_result(encode_auth_password_result(result)), result);
    }
    Bytes accepted = encode_auth_password_result({Code::Accepted});
    EXPECT_EQ(accepted.size(), 28u);

    Bytes with_value = accepted;
    with_value.back() = 1;
    EXPECT_EQ(parse_auth_password_result(with_value).error(), "unknown result code");
    accepted[19] = 4;
    EXPECT_EQ(parse_auth_password_result(accepted).error(), "unknown result code");
    accepted.pop_back();
    EXPECT_EQ(parse_auth_password_result(accepted).error(), "bad result tag/length");
}

}  // namespace
}  // namespace quillomar::protocol
