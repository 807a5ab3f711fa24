#include "app/core/sign_in/passkey_ceremony.h"

#include <gtest/gtest.h>

#include <nlohmann/json.hpp>

#include "base/base64.h"

namespace quillomar::app::testing {
namespace {

using nlohmann::ordered_json;

const Bytes kChallenge(32, 7);

std::string url64(ByteView bytes) { return base::to_base64(bytes, base::Base64::UrlUnpadded); }
std::string url64_of(const ordered_json& json) { return url64(bytes_of(json.dump())); }

/// Returns "ok", or the error's detail.
template <typename T>
std::string verdict(const std::expected<T, PasskeyError>& checked) {
    return checked ? "ok" : checked.error().detail;
}

/// Returns a copy in which the member at `path` is replaced, or removed if `value` is std::nullopt.
ordered_json with(ordered_json json, const std::string& path, const std::optional<ordered_json>& value) {
    const ordered_json::json_pointer at(path);
    if (value) {
        json[at] = *value;
    } else {
        json[at.parent_pointer()].erase(at.back());
    }
    return json;
}

struct Case {
    const char* path;
    std::optional<ordered_json> value;
    const char* verdict;
};

TEST(PasskeyCeremonyTest, ValidatesTheOptionsOfASignIn) {
    const ordered_json right = {
        {"challenge", url64(kChallenge)}, {"rpId", "localhost"}, {"userVerification", "required"}};
    EXPECT_EQ(check_request_options(right.dump()), kChallenge);
    const std::string padded = url64(kChallenge) + "=";
    const Case cases[] = {
        {"/challenge", padded, "ok"},
        {"/challenge", padded + "=", "options_bad_challenge"},
        {"/challenge", url64(ByteView(kChallenge).first(31)), "options_bad_challenge"},
        {"/challenge", 5, "options_bad_challenge"},
        {"/rpId", "example.com", "example.com"},
        {"/rpId", std::nullopt, "missing_rpId"},
        {"/userVerification", "preferred", "options_uv_preferred"},
        {"/userVerification", std::nullopt, "options_uv_missing"},
    };
    for (const auto& [path, value, expected] : cases)
        EXPECT_EQ(verdict(check_request_options(with(right, path, value).dump())), expected) << path;
    EXPECT_EQ(verdict(check_request_options("x")), "options_not_json");
    EXPECT_EQ(verdict(check_request_options("[]")), "options_not_object");
}

TEST(PasskeyCeremonyTest, ValidatesWhatThePlatformHasSigned) {
    const ordered_json client = {
        {"type", "webauthn.get"}, {"challenge", url64(kChallenge)}, {"origin", "android:apk-key-hash:AAAA"}};
    const ordered_json right = {
        {"id", "AAAA"},
        {"rawId", "AAAA"},
        {"type", "public-key"},
        {"response",
         {{"clientDataJSON", url64_of(client)}, {"authenticatorData", "AAAA"}, {"signature", "AAAA"}}}};
    EXPECT_EQ(verdict(check_assertion(right.dump(), kChallenge)), "ok");
    EXPECT_EQ(verdict(check_attestation(right.dump(), kChallenge)), "attestation_bad_attestationObject");

    const auto signed_as = [&](const char* path, const std::optional<ordered_json>& value) {
        return url64_of(with(client, path, value));
    };
    constexpr const char* kClient = "/response/clientDataJSON";
    const Case cases[] = {
        {"/id", "A+AA", "assertion_bad_id"},
        {"/rawId", "BBBB", "assertion_bad_id"},
        {"/rawId", std::nullopt, "ok"},
        {"/response", "x", "assertion_no_response"},
        {"/response/signature", "", "assertion_bad_signature"},
        {"/response/userHandle", "?", "assertion_bad_userHandle"},
        {kClient, "AAAA", "client_data_undecodable"},
        {kClient, signed_as("/type", "webauthn.create"), "client_data_bad_type"},
        {kClient, signed_as("/challenge", "A"), "client_data_challenge_undecodable"},
        {kClient, signed_as("/challenge", url64(Bytes(32, 8))), "client_data_challenge_mismatch"},
        {kClient, signed_as("/origin", "https://example.com"), "https://example.com"},
        {kClient, signed_as("/origin", std::nullopt), "missing_origin"},
    };
    for (const auto& [path, value, expected] : cases)
        EXPECT_EQ(verdict(check_assertion(with(right, path, value).dump(), kChallenge)), expected) << path;
}

TEST(PasskeyCeremonyTest, RebuildsTheOptionsOfANewPasskey) {
    const ordered_json right = {
        {"challenge", url64(kChallenge)},
        {"rp", {{"id", "localhost"}, {"name", " "}, {"icon", "x"}}},
        {"user", {{"id", url64(bytes_of("ada"))}, {"name", "ada@example.com"}}},
        {"pubKeyCredParams",
         {{{"type", "public-key"}, {"alg", -7}},
          {{"type", "public-key"}, {"alg", -7}},
          {{"type", "public-key"}, {"alg", -35}},
          {{"type", "public-key"}, {"alg", -257}}}},
        {"timeout", 10000},
        {"extensions", {{"evil", true}}},
        {"excludeCredentials",
         {{{"id", "AAAA"}, {"transports", {"usb", "pigeon", "internal"}}}, {{"id", "BBBB"}}}},
        {"authenticatorSelection",
         {{"userVerification", "required"},
          {"residentKey", "required"},
          {"authenticatorAttachment", "platform"}}}};
    const auto rebuilt = rebuild_creation_options(right.dump(), "ada");
    ASSERT_TRUE(rebuilt) << rebuilt.error().detail;
    EXPECT_EQ(rebuilt->challenge, kChallenge);
    EXPECT_EQ(
        rebuilt->options,
        R"({"challenge":")" + url64(kChallenge) +
            R"(","rp":{"id":"localhost","name":"localhost"},)"
            R"("user":{"id":"YWRh","name":"ada@example.com","displayName":"ada@example.com"},)"
            R"("pubKeyCredParams":[{"type":"public-key","alg":-7},{"type":"public-key","alg":-257}],)"
            R"("timeout":30000,"attestation":"none",)"
            R"("excludeCredentials":[{"type":"public-key","id":"AAAA","transports":["usb","internal"]},)"
            R"({"type":"public-key","id":"BBBB"}],)"
            R"("authenticatorSelection":{"residentKey":"required","requireResidentKey":true,)"
            R"("userVerification":"required","authenticatorAttachment":"platform"}})");

    const Case cases[] = {
        {"/rp/id", "example.com", "example.com"},
        {"/rp/id", std::nullopt, "missing_rp_id"},
        {"/rp/name", std::string(257, 'x'), "options_bad_rp_name"},
        {"/user", std::nullopt, "options_no_user"},
        {"/user/id", url64(Bytes(65, 'a')), "options_bad_user_id"},
        {"/user/id", url64(Bytes{0xFF}), "options_user_handle_undecodable"},
        {"/user/id", url64(bytes_of("bob")), "options_user_handle_mismatch"},
        {"/user/name", std::nullopt, "options_bad_user_name"},
        {"/pubKeyCredParams", ordered_json::array(), "options_no_approved_algorithm"},
        {"/attestation", "direct", "options_attestation_direct"},
        {"/excludeCredentials", ordered_json(65, {{"id", "AAAA"}}), "options_exclude_too_large"},
        {"/excludeCredentials/0/id", "?", "options_bad_exclude_id"},
        {"/authenticatorSelection/residentKey", "preferred", "options_rk_preferred"},
        {"/authenticatorSelection/authenticatorAttachment", "x", "options_bad_attachment"},
    };
    for (const auto& [path, value, expected] : cases)
        EXPECT_EQ(verdict(rebuild_creation_options(with(right, path, value).dump(), "ada")), expected)
            << path;
}

TEST(PasskeyCeremonyTest, ValidatesTheServicesReplies) {
    const std::pair<const char*, const char*> sign_ins[] = {
        {R"({"token_type":"totp_temp","access_token":"a","state":"pending-2fa"})", "ok"},
        {R"({"token_type":"totp_temp","access_token":"","state":"unbound"})", "verify_bad_token"},
        {R"({"token_type":"totp_temp","access_token":"a","state":"x"})", "verify_bad_state"},
        {R"({"token_type":"totp_temp","access_token":"a","state":"passkey-setup-required"})",
         "verify_unexpected_passkey_setup_required"},
    };
    for (const auto& [reply, expected] : sign_ins) EXPECT_EQ(verdict(read_verified_sign_in(reply)), expected);
    const std::pair<const char*, const char*> passkeys[] = {
        {R"({"ok":true,"credential":{}})", "verify_not_committed"},
        {R"({"ok":true,"credential":{"id":"x"},"session":{}})", "verify_legacy_session_shape"},
        {R"({"ok":true,"credential":{"id":"x"},"access_token":"a"})", "verify_no_ack_token"},
    };
    for (const auto& [reply, expected] : passkeys) EXPECT_EQ(verdict(read_enrolled_passkey(reply)), expected);

    EXPECT_EQ(user_of_setup_token("x." + url64(bytes_of(R"({"sub":"ada"})")) + ".y"), "ada");
    for (const char* const token : {"", "x", "x.y", "x.e30.y"})
        EXPECT_EQ(verdict(user_of_setup_token(token)), "setup_token_unreadable") << token;
}

}  // namespace
}  // namespace quillomar::app::testing
