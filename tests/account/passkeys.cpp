#include "canonical/cbor_decoder.h"
#include "canonical/map_entries.h"
#include "canonical/testing/documents.h"
#include "passkey_records.h"
#include "service_routes.h"

/// Passkeys that the app requests from the platform, and recovery codes for new passkeys.
namespace quillomar::testing::account {
namespace {

constexpr std::size_t kRecoveryCodes = 10;

struct SetUpPasskey {
    bool ok = true;
    Texts credential;
    std::vector<std::string> recovery_codes;
    std::string state = "recovery-codes-pending";
    std::string token_type = "recovery_ack";
    std::string access_token;
    std::uint32_t expires_in_seconds = 660;
    JSON_RECORD(SetUpPasskey, ok, credential, recovery_codes, state, token_type, access_token,
                expires_in_seconds)
};
struct NewPasskey {
    PasskeyAnswer response;
    JSON_RECORD(NewPasskey, response)
};
struct RecoveryCode {
    std::string recovery_code;
    JSON_RECORD(RecoveryCode, recovery_code)
};
struct AcknowledgedSession {
    Texts session;
    JSON_RECORD(AcknowledgedSession, session)
};

std::string new_recovery_code() {
    constexpr std::string_view kLetters = "ABCDEFGHJKLMNPQRSTUVWXYZ";
    std::array<std::uint8_t, 12> random;
    crypto::fill_random(random);
    std::string code;
    for (std::size_t i = 0; i < random.size(); ++i) {
        if (i > 0 && i % 4 == 0) code += '-';
        code += kLetters[random[i] % kLetters.size()];
    }
    return code;
}

/// Creates a challenge for this user's authenticator, or for that of any user if `user` is empty.
std::string new_challenge(State& state, const std::string& user) {
    std::array<std::uint8_t, 32> random;
    crypto::fill_random(random);
    std::string challenge = to_base64url(random);
    state.ceremonies[challenge] = user;
    return challenge;
}

/// Returns true if the answer belongs to a challenge for this user that hasn't been answered yet.
bool answers(State& state, const PasskeyAnswer& answer, std::string_view type, const std::string& user) {
    const Bytes document = from_base64url(answer.response.client_data);
    const auto client = base::read_json<PasskeyClientData>(text_of(document));
    if (!client || client->type != type || !client->origin.starts_with("android:apk-key-hash:")) return false;
    const auto ceremony = state.ceremonies.extract(client->challenge);
    return !ceremony.empty() && ceremony.mapped() == user;
}

/// Returns the key of a new passkey, or std::nullopt if the data around it is invalid.
std::optional<crypto::Ed25519PublicKey> attested_key(const PasskeyAnswer& answer) {
    const auto document =
        canonical::decode_canonical_limited(from_base64url(answer.response.attestation.value_or("")));
    const auto fields = document ? canonical::as_map_entries(*document) : fail(document.error());
    const Bytes* data = fields ? fields->bytes_field("authData") : nullptr;
    if (!data) return std::nullopt;
    Bytes expected = new_authenticator_data(kNewPasskey);
    const Bytes id = from_base64url(answer.id);
    const std::size_t id_at = expected.size() + 18, key_at = id_at + id.size() + kCoseKey.size();
    crypto::Ed25519PublicKey key;
    if (data->size() != key_at + key.size()) return std::nullopt;
    const ByteView bytes = *data;
    const bool is_right =
        std::ranges::equal(bytes.first(expected.size()), expected) &&
        std::ranges::equal(bytes.subspan(id_at, id.size()), id) &&
        std::ranges::equal(bytes.subspan(key_at - kCoseKey.size(), kCoseKey.size()), kCoseKey);
    if (!is_right) return std::nullopt;
    std::ranges::copy(bytes.subspan(key_at), key.begin());
    return key;
}

}  // namespace

Result passkey_login_options(State& state, const Call&) {
    return success(Texts{{"challenge", new_challenge(state, "")},
                         {"rpId", std::string(platform::kPasskeyDomain)},
                         {"userVerification", "required"}});
}

Result passkey_login(State& state, const Call& call) {
    TRY_DO(check_client(state, call));
    TRY(const NewPasskey used, call.read<NewPasskey>());
    const PasskeyProof& proof = used.response.response;
    const auto passkey = state.passkeys.find(used.response.id);
    const Bytes data = from_base64url(proof.authenticator_data.value_or(""));
    const Bytes message = signed_by_passkey(data, from_base64url(proof.client_data));
    if (!answers(state, used.response, "webauthn.get", "") || passkey == state.passkeys.end() ||
        data != new_authenticator_data() ||
        !is_signed(passkey->second.key, from_base64url(proof.signature.value_or("")), message))
        return refusal(400, "invalid_passkey");
    return ask_for_totp(state, state.user(passkey->second.user));
}

Result passkey_setup_options(State& state, const Call& call) {
    const User& user = *call.user;
    const Json options = {
        {"challenge", new_challenge(state, user.id)},
        {"rp", {{"id", platform::kPasskeyDomain}, {"name", "Quillomar"}}},
        {"user",
         {{"id", to_base64url(bytes_of(user.id))}, {"name", user.email}, {"displayName", user.display_name}}},
        {"pubKeyCredParams", {{{"type", "public-key"}, {"alg", -8}}}},
        {"attestation", "none"},
        {"authenticatorSelection", {{"userVerification", "required"}, {"residentKey", "required"}}}};
    return Answer{.body = options.dump()};
}

Result set_up_passkey(State& state, const Call& call) {
    TRY(const NewPasskey made, call.read<NewPasskey>());
    if (call.user->has_passkey) return refusal(409, "passkey_setup_no_longer_required");
    const auto key = attested_key(made.response);
    if (!answers(state, made.response, "webauthn.create", call.user->id) || !key)
        return refusal(400, "invalid_passkey");
    state.passkeys[made.response.id] = {call.user->id, *key};
    call.user->has_passkey = true;
    while (call.user->recovery_codes.size() < kRecoveryCodes)
        call.user->recovery_codes.insert(new_recovery_code());
    const auto& codes = call.user->recovery_codes;
    return success(SetUpPasskey{.credential = {{"id", made.response.id}},
                                .recovery_codes = {codes.begin(), codes.end()},
                                .access_token = state.new_token(*call.user, Purpose::RecoveryCodes)});
}

/// Checks one of the codes, which proves that the user has saved them. The code remains valid.
Result acknowledge_recovery_codes(State& state, const Call& call) {
    TRY_DO(check_client(state, call));
    TRY(const RecoveryCode code, call.read<RecoveryCode>());
    if (!call.user->recovery_codes.contains(code.recovery_code)) return refusal(400, "invalid_recovery_code");
    return success(AcknowledgedSession{{{"access_token", state.new_token(*call.user, Purpose::Session)},
                                        {"refresh_token", state.new_token(*call.user, Purpose::Refresh)}}});
}

}  // namespace quillomar::testing::account
