#include "app/core/sign_in/passkey_ceremony.h"

#include <sodium.h>

#include <algorithm>

#include "app/core/common/json_members.h"
#include "base/base64.h"
#include "base/strings.h"
#include "base/utf8.h"
#include "platform/deployment.h"

namespace quillomar::app {
namespace {

using base::JsonValue;
using Object = JsonValue::Object;
using Kind = PasskeyError::Kind;

constexpr std::size_t kMinChallengeSize = 32;
constexpr std::size_t kMaxUserIdSize = 64;
constexpr qsizetype kMaxNameLength = 256;
constexpr std::size_t kMaxExcluded = 64;
constexpr std::string_view kAppOrigin = "android:apk-key-hash:";

auto refuse(Kind kind, std::string detail) { return fail(PasskeyError{kind, std::move(detail)}); }
auto refuse_options(std::string detail) { return refuse(Kind::InvalidOptions, std::move(detail)); }

std::expected<Object, PasskeyError> read_object(std::string_view text, Kind kind, const std::string& what) {
    auto json = base::parse_json(text);
    if (!json) return refuse(kind, what + "_not_json");
    auto* const object = std::get_if<Object>(&json->content);
    if (!object) return refuse(kind, what + "_not_object");
    return std::move(*object);
}

/// Checks only the characters. Decoding may still fail.
bool is_base64url(std::string_view text) {
    const std::string_view digits = text.substr(0, text.find_last_not_of('=') + 1);
    const auto is_digit = [](char c) {
        return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '-' ||
               c == '_';
    };
    return !digits.empty() && text.size() - digits.size() <= 2 && std::ranges::all_of(digits, is_digit);
}

/// Accepts text with correct padding, or without any. Returns std::nullopt for invalid and for empty text.
std::optional<Bytes> from_base64url(std::string_view text) {
    using base::Base64;
    auto bytes = base::from_base64(text, text.ends_with('=') ? Base64::Url : Base64::UrlUnpadded);
    if (!bytes || bytes->empty()) return std::nullopt;
    return *std::move(bytes);
}

/// Returns an invalid value as text, for the error's detail.
std::string describe_value(const JsonValue& value) {
    if (is_null(value)) return "missing";
    const auto* const text = as<std::string>(value);
    return text ? *text : base::json_text(value);
}

std::expected<Bytes, PasskeyError> read_challenge(const Object& options) {
    auto challenge = from_base64url(text_member(options, "challenge"));
    if (!challenge || challenge->size() < kMinChallengeSize) return refuse_options("options_bad_challenge");
    return *std::move(challenge);
}

Outcome<PasskeyError> check_domain(const JsonValue& id, const char* missing) {
    const auto* const text = as<std::string>(id);
    if (!text) return refuse(Kind::RpIdMismatch, missing);
    if (*text != platform::kPasskeyDomain) return refuse(Kind::RpIdMismatch, *text);
    return {};
}

Outcome<PasskeyError> check_required(const Object& options, std::string_view key, const std::string& what) {
    const JsonValue& value = member(options, key);
    if (describe_value(value) != "required") return refuse_options(what + describe_value(value));
    return {};
}

}  // namespace

std::expected<Bytes, PasskeyError> check_request_options(const std::string& options) {
    TRY(const Object object, read_object(options, Kind::InvalidOptions, "options"));
    TRY(Bytes challenge, read_challenge(object));
    TRY_DO(check_domain(member(object, "rpId"), "missing_rpId"));
    TRY_DO(check_required(object, "userVerification", "options_uv_"));
    return challenge;
}

// The platform's answers

namespace {

struct Expected {
    Kind kind;  ///< error for an invalid answer
    std::string what;
    std::string_view client_data_type;
    std::vector<std::string_view> members;
};

/// Checks that the platform has signed exactly this challenge, for this app.
Outcome<PasskeyError> check_client_data(std::string_view encoded, const Bytes& challenge,
                                        const Expected& expected) {
    const auto text = from_base64url(encoded);
    const auto json = base::parse_json(text ? text_of(*text) : "");
    const auto* const client = json ? as<Object>(*json) : nullptr;
    if (!client) return refuse(expected.kind, "client_data_undecodable");
    if (text_member(*client, "type") != expected.client_data_type)
        return refuse(expected.kind, "client_data_bad_type");

    const auto signed_challenge = from_base64url(text_member(*client, "challenge"));
    if (!signed_challenge) return refuse(expected.kind, "client_data_challenge_undecodable");
    if (signed_challenge->size() != challenge.size() ||
        sodium_memcmp(signed_challenge->data(), challenge.data(), challenge.size()) != 0)
        return refuse(expected.kind, "client_data_challenge_mismatch");

    const auto* const origin = as<std::string>(member(*client, "origin"));
    if (!origin) return refuse(Kind::OriginMismatch, "missing_origin");
    if (!origin->starts_with(kAppOrigin) || !is_base64url(origin->substr(kAppOrigin.size())))
        return refuse(Kind::OriginMismatch, *origin);
    return {};
}

Outcome<PasskeyError> check_answer(const std::string& text, const Bytes& challenge,
                                   const Expected& expected) {
    TRY(const Object answer, read_object(text, expected.kind, expected.what));
    const auto bad = [&](std::string_view what) {
        return refuse(expected.kind, expected.what + "_" + std::string(what));
    };
    const std::string id = text_member(answer, "id");
    const JsonValue& raw_id = member(answer, "rawId");
    if (text_member(answer, "type") != "public-key" || !is_base64url(id) ||
        (!is_null(raw_id) && text_member(answer, "rawId") != id))
        return bad("bad_id");

    const auto* const response = as<Object>(member(answer, "response"));
    if (!response) return bad("no_response");
    for (const std::string_view key : expected.members) {
        if (!is_base64url(text_member(*response, key))) return bad("bad_" + std::string(key));
    }
    if (!is_null(member(*response, "userHandle")) && !is_base64url(text_member(*response, "userHandle")))
        return bad("bad_userHandle");
    return check_client_data(text_member(*response, "clientDataJSON"), challenge, expected);
}

}  // namespace

std::expected<void, PasskeyError> check_assertion(const std::string& assertion, const Bytes& challenge) {
    return check_answer(assertion, challenge,
                        {.kind = Kind::InvalidAssertion,
                         .what = "assertion",
                         .client_data_type = "webauthn.get",
                         .members = {"clientDataJSON", "authenticatorData", "signature"}});
}

std::expected<void, PasskeyError> check_attestation(const std::string& attestation, const Bytes& challenge) {
    return check_answer(attestation, challenge,
                        {.kind = Kind::InvalidAttestation,
                         .what = "attestation",
                         .client_data_type = "webauthn.create",
                         .members = {"clientDataJSON", "attestationObject"}});
}

// The account service's reply to a sign-in

std::expected<client::bridge::TotpLoginChallenge, PasskeyError> read_verified_sign_in(
    const std::string& reply) {
    using client::bridge::TotpLoginState;
    TRY(const Object answer, read_object(reply, Kind::InvalidServerResponse, "verify"));
    const std::string token = text_member(answer, "access_token");
    if (text_member(answer, "token_type") != "totp_temp" || token.empty())
        return refuse(Kind::InvalidServerResponse, "verify_bad_token");
    const std::string state = text_member(answer, "state");
    if (state == "passkey-setup-required")
        return refuse(Kind::InvalidServerResponse, "verify_unexpected_passkey_setup_required");
    if (state != "pending-2fa" && state != "unbound")
        return refuse(Kind::InvalidServerResponse, "verify_bad_state");
    client::bridge::TotpLoginChallenge challenge{
        .state = state == "unbound" ? TotpLoginState::Unbound : TotpLoginState::Pending2Fa,
        .token_type = "totp_temp",
        .access_token = token,
        .allowed = texts_of(member(answer, "allowed"))};
    if (const auto* const life = as<std::uint64_t>(member(answer, "expires_in_seconds")))
        challenge.expires_in_seconds = static_cast<std::int64_t>(*life);
    return challenge;
}

std::expected<EnrolledPasskey, PasskeyError> read_enrolled_passkey(const std::string& reply) {
    const auto json = base::parse_json(reply);
    const auto* const answer = json ? as<Object>(*json) : nullptr;
    if (!answer) return refuse(Kind::InvalidServerResponse, "verify_not_object");
    const auto* const ok = as<bool>(member(*answer, "ok"));
    const auto* const credential = as<Object>(member(*answer, "credential"));
    if (!ok || !*ok || !credential || text_member(*credential, "id").empty())
        return refuse(Kind::InvalidServerResponse, "verify_not_committed");

    EnrolledPasskey passkey{.ack_token = text_member(*answer, "access_token"),
                            .recovery_codes = texts_of(member(*answer, "recovery_codes"))};
    if (text_member(*answer, "state") == "recovery-codes-pending" &&
        text_member(*answer, "token_type") == "recovery_ack" && !passkey.ack_token.empty())
        return passkey;
    const bool legacy = !is_null(member(*answer, "session"));
    return fail(PasskeyError{Kind::InvalidServerResponse,
                             legacy ? "verify_legacy_session_shape" : "verify_no_ack_token",
                             std::move(passkey.recovery_codes)});
}

/// The options for creating a passkey, as they are passed to the platform.
namespace creation {

struct RelyingParty {
    std::string id;
    std::string name;
    JSON_RECORD(RelyingParty, id, name)
};
struct User {
    std::string id;
    std::string name;
    std::string display_name;
    JSON_RECORD(User, id, name, camel(display_name))
};
struct Algorithm {
    std::string type = "public-key";
    std::int64_t alg = 0;
    JSON_RECORD(Algorithm, type, alg)
};
struct Excluded {
    std::string type = "public-key";
    std::string id;
    std::optional<std::vector<std::string>> transports = {};
    JSON_RECORD(Excluded, type, id, transports)
};
struct Selection {
    std::string resident_key = "required";
    bool require_resident_key = true;
    std::string user_verification = "required";
    std::optional<std::string> authenticator_attachment = {};
    JSON_RECORD(Selection, camel(resident_key), camel(require_resident_key), camel(user_verification),
                camel(authenticator_attachment))
};
struct Options {
    std::string challenge;
    RelyingParty rp;
    User user;
    std::vector<Algorithm> pub_key_cred_params;
    std::int64_t timeout = 0;
    std::string attestation = "none";
    std::vector<Excluded> exclude_credentials;
    Selection authenticator_selection;
    JSON_RECORD(Options, challenge, rp, user, camel(pub_key_cred_params), timeout, attestation,
                camel(exclude_credentials), camel(authenticator_selection))
};

}  // namespace creation

namespace {

using namespace creation;

/// Returns a display name, or an empty string if it is missing.
std::expected<std::string, PasskeyError> read_name(const Object& object, std::string_view key,
                                                   const char* fault) {
    const JsonValue& value = member(object, key);
    if (is_null(value)) return "";
    const auto* const name = as<std::string>(value);
    if (!name || QString::fromStdString(*name).size() > kMaxNameLength) return refuse_options(fault);
    return *name;
}

std::expected<RelyingParty, PasskeyError> read_relying_party(const Object& options) {
    const auto* const party = as<Object>(member(options, "rp"));
    TRY_DO(check_domain(party ? member(*party, "id") : JsonValue(), "missing_rp_id"));
    TRY(std::string name, read_name(*party, "name", "options_bad_rp_name"));
    std::string id = text_member(*party, "id");
    if (base::trim(name).empty()) name = id;
    return RelyingParty{std::move(id), std::move(name)};
}

std::expected<User, PasskeyError> read_user(const Object& options, const std::string& expected) {
    const auto* const user = as<Object>(member(options, "user"));
    if (!user) return refuse_options("options_no_user");
    const auto id = from_base64url(text_member(*user, "id"));
    if (!id || id->size() > kMaxUserIdSize) return refuse_options("options_bad_user_id");
    if (!base::is_utf8(*id)) return refuse_options("options_user_handle_undecodable");
    if (text_of(*id) != expected) return refuse_options("options_user_handle_mismatch");
    TRY(std::string name, read_name(*user, "name", "options_bad_user_name"));
    if (name.empty()) return refuse_options("options_bad_user_name");
    TRY(std::string display_name, read_name(*user, "displayName", "options_bad_user_display_name"));
    if (display_name.empty()) display_name = name;
    return User{text_member(*user, "id"), std::move(name), std::move(display_name)};
}

std::expected<std::vector<Algorithm>, PasskeyError> read_algorithms(const Object& options) {
    constexpr std::array<std::int64_t, 3> kApproved = {-8, -7, -257};  // EdDSA, ES256, RS256
    const auto* const offered = as<JsonValue::List>(member(options, "pubKeyCredParams"));
    if (!offered) return refuse_options("options_no_pub_key_cred_params");
    std::vector<Algorithm> kept;
    for (const JsonValue& each : *offered) {
        const auto* const entry = as<Object>(each);
        const auto* const alg = entry ? as<std::int64_t>(member(*entry, "alg")) : nullptr;
        if (!alg || text_member(*entry, "type") != "public-key") continue;
        if (std::ranges::find(kApproved, *alg) == kApproved.end()) continue;
        if (std::ranges::find(kept, *alg, &Algorithm::alg) == kept.end()) kept.push_back({.alg = *alg});
    }
    if (kept.empty()) return refuse_options("options_no_approved_algorithm");
    return kept;
}

std::expected<std::vector<Excluded>, PasskeyError> read_excluded(const Object& options) {
    constexpr std::array<std::string_view, 6> kTransports = {"usb",        "nfc",    "ble",
                                                             "smart-card", "hybrid", "internal"};
    const JsonValue& given = member(options, "excludeCredentials");
    if (is_null(given)) return {};
    const auto* const list = as<JsonValue::List>(given);
    if (!list) return refuse_options("options_bad_exclude");
    if (list->size() > kMaxExcluded) return refuse_options("options_exclude_too_large");
    std::vector<Excluded> excluded;
    for (const JsonValue& each : *list) {
        const auto* const entry = as<Object>(each);
        if (!entry) return refuse_options("options_bad_exclude_entry");
        Excluded& credential = excluded.emplace_back(Excluded{.id = text_member(*entry, "id")});
        if (!is_base64url(credential.id)) return refuse_options("options_bad_exclude_id");
        const JsonValue& type = member(*entry, "type");
        if (!is_null(type) && describe_value(type) != "public-key")
            return refuse_options("options_bad_exclude_type");
        auto transports = texts_of(member(*entry, "transports"));
        std::erase_if(transports, [&](const std::string& name) {
            return std::ranges::find(kTransports, name) == kTransports.end();
        });
        if (!transports.empty()) credential.transports = std::move(transports);
    }
    return excluded;
}

std::expected<Selection, PasskeyError> read_selection(const Object& options) {
    const auto* const given = as<Object>(member(options, "authenticatorSelection"));
    const Object selection = given ? *given : Object();
    TRY_DO(check_required(selection, "userVerification", "options_uv_"));
    TRY_DO(check_required(selection, "residentKey", "options_rk_"));
    const JsonValue& attachment = member(selection, "authenticatorAttachment");
    if (is_null(attachment)) return Selection{};
    const std::string name = describe_value(attachment);
    if (name != "platform" && name != "cross-platform") return refuse_options("options_bad_attachment");
    return Selection{.authenticator_attachment = name};
}

/// Returns the timeout in milliseconds.
std::int64_t read_timeout(const Object& options) {
    constexpr std::int64_t kMinMs = 30'000, kDefaultMs = 120'000, kMaxMs = 300'000;
    const JsonValue& given = member(options, "timeout");
    if (as<std::int64_t>(given)) return kMinMs;  // a negative number
    const auto* const timeout = as<std::uint64_t>(given);
    if (!timeout) return kDefaultMs;
    return static_cast<std::int64_t>(std::clamp<std::uint64_t>(*timeout, kMinMs, kMaxMs));
}

}  // namespace

std::expected<std::string, PasskeyError> user_of_setup_token(const std::string& token) {
    const std::size_t first = token.find('.');
    std::string_view payload = first == std::string::npos ? "" : std::string_view(token).substr(first + 1);
    payload = payload.substr(0, payload.find('.'));
    const auto text = from_base64url(payload);
    const auto json = base::parse_json(text ? text_of(*text) : "");
    const auto* const claims = json ? as<Object>(*json) : nullptr;
    std::string user = claims ? text_member(*claims, "sub") : "";
    if (user.empty()) return refuse_options("setup_token_unreadable");
    return user;
}

std::expected<CreationRequest, PasskeyError> rebuild_creation_options(const std::string& options,
                                                                      const std::string& user) {
    TRY(const Object given, read_object(options, Kind::InvalidOptions, "options"));
    TRY(Bytes challenge, read_challenge(given));
    Options rebuilt;
    rebuilt.challenge = text_member(given, "challenge");
    TRY(rebuilt.rp, read_relying_party(given));
    TRY(rebuilt.user, read_user(given, user));
    TRY(rebuilt.pub_key_cred_params, read_algorithms(given));
    const JsonValue& attestation = member(given, "attestation");
    if (!is_null(attestation) && describe_value(attestation) != "none")
        return refuse_options("options_attestation_" + describe_value(attestation));
    TRY(rebuilt.exclude_credentials, read_excluded(given));
    TRY(rebuilt.authenticator_selection, read_selection(given));
    rebuilt.timeout = read_timeout(given);
    return CreationRequest{base::write_json(rebuilt), std::move(challenge)};
}

}  // namespace quillomar::app
