#include "service_state.h"

#include <fmt/format.h>

#include "base/base64.h"
#include "base/end_process.h"
#include "base/hex.h"
#include "totp.h"

namespace quillomar::testing::account {
namespace {

std::chrono::seconds life_of(Purpose purpose, const State& state) {
    switch (purpose) {
        case Purpose::Session: return state.session_life;
        case Purpose::Refresh: return 30 * 24h;
        case Purpose::TotpStep: return 5min;
        case Purpose::PasskeySetup: return 10min;
        case Purpose::RecoveryCodes: return 11min;
    }
    return {};
}

struct Proof {
    std::string challenge_id;
    std::string signature;
    JSON_RECORD(Proof, challenge_id, signature)
};

}  // namespace

std::string random_text() {
    std::array<std::uint8_t, 16> random;
    crypto::fill_random(random);
    return base::to_hex(random);
}

bool User::accepts_totp_code(std::string_view totp_code) const {
    return !totp_secret.empty() && totp_matches(totp_secret, totp_code);
}

void User::bind_totp(const std::string& secret) {
    totp_secret = secret;
    mfa_enabled = true;
}

User* State::user_named(std::string_view email) { return find(users, &User::email, email); }

User& State::user(const std::string& id) {
    User* const user = find(users, &User::id, id);
    if (!user) base::end_process("there is no user with the id " + id);
    return *user;
}

User& State::add_user(const std::string& email, const std::string& password, const User* above) {
    constexpr std::size_t kFirstNumber = 10000001;
    const std::string number = std::to_string(kFirstNumber + users.size());
    User& user = users.emplace_back();
    user.id = random_text();
    user.account_number = number;
    user.email = email;
    user.display_name = email.substr(0, email.find('@'));
    user.password = password;
    user.role = "ADMIN";
    user.tenant_role = "OWNER";
    user.tenant_root_id = user.id;
    user.account_path = user.id + "/";
    if (!above) return user;
    user.parent_user_id = above->id;
    user.tenant_root_id = above->tenant_root_id;
    user.account_path = above->account_path + user.account_path;
    user.depth = above->depth + 1;
    return user;
}

/// Returns a JSON Web Token, because the app reads its expiry time and its user. It has no signature; the
/// service stores all tokens that it has issued.
std::string State::new_token(const User& user, Purpose purpose) {
    const UtcTime expires = utc_now() + life_of(purpose, *this);
    const std::int64_t end = std::chrono::floor<std::chrono::seconds>(expires).time_since_epoch().count();
    const auto part = [](const std::string& text) {
        return base::to_base64(bytes_of(text), base::Base64::UrlUnpadded);
    };
    std::string token = part(R"({"typ":"JWT"})") + "." +
                        part(fmt::format(R"({{"sub":"{}","exp":{}}})", user.id, end)) + "." + random_text();
    tokens[token] = {user.id, purpose, expires};
    return token;
}

User* State::owner_of(const std::string& token, Purpose purpose) {
    const auto found = tokens.find(token);
    const bool is_good =
        found != tokens.end() && found->second.purpose == purpose && utc_now() < found->second.expires;
    return is_good ? &user(found->second.user) : nullptr;
}

void State::end_logins(const User& user) {
    std::erase_if(tokens, [&](const auto& entry) { return entry.second.user == user.id; });
}

std::string Call::query(const std::string& name) const {
    const std::size_t question = request.target.find('?');
    return question == std::string::npos ? "" : read_form(request.target.substr(question + 1))[name];
}

Texts read_form(std::string_view text) {
    const auto decoded = [](std::string_view coded) {
        std::string plain;
        for (std::size_t i = 0; i < coded.size(); ++i) {
            const auto byte = coded[i] == '%' ? base::from_hex(coded.substr(i + 1, 2)) : std::nullopt;
            if (byte && byte->size() == 1) {
                plain += static_cast<char>(byte->front());
                i += 2;
            } else {
                plain += coded[i] == '+' ? ' ' : coded[i];
            }
        }
        return plain;
    };
    Texts fields;
    while (!text.empty()) {
        const std::string_view field = text.substr(0, text.find('&'));
        text.remove_prefix(std::min(text.size(), field.size() + 1));
        const std::size_t equals = std::min(field.find('='), field.size());
        fields[decoded(field.substr(0, equals))] = decoded(field.substr(std::min(equals + 1, field.size())));
    }
    return fields;
}

std::optional<crypto::Ed25519PublicKey> key_of(const std::optional<Bytes>& bytes) {
    crypto::Ed25519PublicKey key;
    if (!bytes || bytes->size() != key.size()) return std::nullopt;
    std::ranges::copy(*bytes, key.begin());
    return key;
}

bool is_signed(const crypto::Ed25519PublicKey& key, const Bytes& signature, ByteView message) {
    crypto::Signature bytes;
    if (signature.size() != bytes.size()) return false;
    std::ranges::copy(signature, bytes.begin());
    return crypto::default_suite().ed25519_verify(key, message, bytes).has_value();
}

bool is_signed(const std::string& key, const std::string& signature, const std::string& message) {
    const auto public_key = key_of(base::from_hex(key));
    return public_key &&
           is_signed(*public_key, base::from_base64(signature).value_or(Bytes()), bytes_of(message));
}

Result request_proof(State& state, const Call& call, const std::string& public_key,
                     const std::string& statement) {
    if (!key_of(base::from_hex(public_key))) return refusal(400, "malformed_public_key");
    const std::string id = random_text(), text = random_text(), message = statement + "\n" + text;
    state.challenges[id] = {call.request.target, call.user->id, public_key, message};
    return success(Texts{{"challenge_id", id}, {"challenge", text}, {"signature_message", message}});
}

Outcome<Answer> check_proof(State& state, const Call& call, const std::string& public_key,
                            const std::string& refusal_code) {
    TRY(const Proof proof, call.read<Proof>());
    const auto found = state.challenges.extract(proof.challenge_id);  // valid only once
    if (found.empty()) return fail(refusal(403, refusal_code));
    const Challenge& challenge = found.mapped();
    const bool matches = challenge.path == call.request.target + "/challenge" &&
                         challenge.user == call.user->id && challenge.public_key == public_key;
    if (!matches || !is_signed(public_key, proof.signature, challenge.message))
        return fail(refusal(403, refusal_code));
    return {};
}

}  // namespace quillomar::testing::account
