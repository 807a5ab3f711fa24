#include "client/account/login_tokens.h"

#include <fmt/format.h>

#include "base/make_leaked.h"
#include "client/account/saved_login.h"
#include "crypto/suite.h"

namespace quillomar::client {
namespace {

// enough for a request and for waiting for the lock of the saved login
constexpr Duration kRenewalTimeout = 60s;

crypto::Hash digest_of(const std::string& token) {
    return crypto::default_suite().transcript_hash(bytes_of(token));
}

}  // namespace

base::Guarded<LoginTokens::SignIns>& LoginTokens::sign_ins() {
    static auto& known = base::make_leaked<base::Guarded<SignIns>>();
    return known;
}

std::shared_ptr<LoginTokens> LoginTokens::of(const TokenPair& tokens) {
    return sign_ins().change([&](SignIns& known) {
        std::shared_ptr<LoginTokens> sign_in;
        bool is_new = false;  // a token is unknown: after a sign-in, or if another process has renewed them
        for (const auto& token : {tokens.refresh, tokens.access}) {
            if (!token) continue;
            const auto found = known.find(digest_of(*token));
            if (found == known.end()) {
                is_new = true;
            } else if (!sign_in) {
                sign_in = found->second;
            }
        }
        if (!sign_in) sign_in = std::make_shared<LoginTokens>();
        if (is_new) {
            sign_in->state_.change([&](State& state) { state.newest = tokens; });
            sign_in->add_to(known, tokens);
        }
        return sign_in;
    });
}

void LoginTokens::add_to(SignIns& known, const TokenPair& tokens) {
    if (tokens.refresh) known[digest_of(*tokens.refresh)] = shared_from_this();
    if (tokens.access) known[digest_of(*tokens.access)] = shared_from_this();
}

TokenPair LoginTokens::newest() const {
    return state_.read([](const State& state) { return state.newest; });
}

bool LoginTokens::has_had(const std::optional<std::string>& token) const {
    if (!token) return false;
    return sign_ins().read([&](const SignIns& known) {
        const auto found = known.find(digest_of(*token));
        return found != known.end() && found->second.get() == this;
    });
}

AccountResult<TokenPair> LoginTokens::renewed(const std::optional<std::string>& used_access, const Ask& ask) {
    const bool our_turn = state_.wait_until(base::monotonic_now() + kRenewalTimeout, [](State& state) {
        return !std::exchange(state.being_renewed, true);
    });
    if (!our_turn) return account_error(AccountError::Kind::NetworkError, "another renewal takes too long");
    struct Turn {
        base::Guarded<State>& state;
        ~Turn() {
            state.change([](State& over) { over.being_renewed = false; });
        }
    } const turn{state_};

    TokenPair old = newest();
    if (old.access && old.access != used_access) return old;
    if (!old.refresh) return account_error(AccountError::Kind::TokenExpired);
    TRY(RefreshResponse reply, ask(*old.refresh));
    TokenPair renewed{std::move(reply.access_token), reply.refresh_token ? reply.refresh_token : old.refresh};
    store(old, renewed);
    return renewed;
}

void LoginTokens::store(const TokenPair& old, const TokenPair& renewed) {
    bool is_signed_out = false;
    const auto saved_at = state_.change([&](State& state) {
        is_signed_out = state.newest != old;
        if (!is_signed_out) state.newest = renewed;
        return state.saved_at;
    });
    if (is_signed_out) return;
    sign_ins().change([&](SignIns& known) { add_to(known, renewed); });
    if (!saved_at) return;
    if (auto replaced = update_saved_tokens(*saved_at, *this); !replaced) {
        fmt::print(stderr, "[Quillomar][account] renewed tokens not saved ({})\n",
                   replaced.error().message());
    }
}

void LoginTokens::set_saved_at(const std::filesystem::path& login_path) {
    state_.change([&](State& state) { state.saved_at = login_path; });
}

void LoginTokens::clear() {
    state_.change([](State& state) {
        state.newest = {};
        state.saved_at.reset();
    });
    sign_ins().change([this](SignIns& known) {
        std::erase_if(known, [this](const auto& entry) { return entry.second.get() == this; });
    });
}

}  // namespace quillomar::client
