/*
 * Runs a local TLS server that plays the trust reader for a relay under test. A test passes the
 * address, certificates and outcome key to the relay through settings or configure, then steers
 * the answers with admit, deny, misbehave and set_delay. The handler reads these guarded values
 * anew for each request. It serves two routes: signed admission verdicts, and the account's
 * status, which it derives from the same snapshot template that the test documents use.
 */
#pragma once

#include <fstream>
#include <functional>

#include "base/testing/environment.h"
#include "base/testing/http_server.h"
#include "base/testing/temporary_folder.h"
#include "canonical/cbor_decoder.h"
#include "canonical/map_entries.h"
#include "canonical/testing/account.h"

namespace quillomar::testing {

/// A trust reader for accounts whose documents are signed with the same key. It admits all hosts unless a
/// test changes that.
class TrustReaderService {
 public:
    /// Returns the number of the account to which the host with this id belongs.
    using AccountOfHost = std::function<std::string(const std::string& host_id)>;

    explicit TrustReaderService(
        const KeyHolder& signer, AccountOfHost account_of = [](auto&) { return kAccountNumber; })
        : account_(signer), account_of_(std::move(account_of)) {
        write("authority.pem", authority_.certificate());
        const auto relay = authority_.issue("DNS:relay");
        write("relay.pem", relay.certificate);
        write("relay.key", relay.private_key);
    }

    /// Returns the environment variables that a relay needs to use this trust reader.
    std::map<std::string, std::string> settings() const {
        // TrustReader puts a slash before each path, and answer only knows paths with a single
        // slash after "/reader". The one at the end here therefore has to go before a request is
        // sent.
        return {{"QUILLOMAR_POP_TRUST_READER_URL", http_.url() + "/reader/"},
                {"QUILLOMAR_POP_TRUST_READER_CLIENT_CERT", folder_ / "relay.pem"},
                {"QUILLOMAR_POP_TRUST_READER_CLIENT_KEY", folder_ / "relay.key"},
                {"QUILLOMAR_POP_TRUST_READER_CA", folder_ / "authority.pem"},
                {"QUILLOMAR_POP_ADMISSION_OUTCOME_PUBKEYS", signer_.hex()}};
    }
    void configure(ScopedEnvironment& environment) const {
        for (const auto& [name, value] : settings()) environment.set(name, value);
    }

    // The empty string stands for admission, so deny needs a reason that isn't empty. Both affect
    // only the verdicts; the trust status is still served for a denied host.
    void admit() { denial_.set(""); }
    /// "unenrolled", "revoked", "stale" or "mismatch"
    void deny(const std::string& reason) { denial_.set(reason); }
    /// Sets the answer to all later requests. std::nullopt restores the normal answers.
    void misbehave(const std::optional<HttpServer::Answer>& answer) { misbehaviour_.set(answer); }

    /// Sets the delay of all following answers.
    void set_delay(Duration delay) { delay_.set(delay); }

    std::size_t requests() const { return http_.requests().size(); }

 private:
    using Answer = HttpServer::Answer;

    void write(const std::string& name, const std::string& text) const {
        // The temporary stream closes at the end of the statement, so the file is complete when
        // this returns.
        std::ofstream(folder_ / name) << text;
    }

    Answer answer(const HttpServer::Request& request) const {
        // Waits before reading the misbehaviour, so a change made during the delay still applies
        // to this request. The delay itself is read once, and a later change doesn't shorten a
        // wait that has begun.
        base::sleep_until(base::monotonic_now() + delay_.get(), {});
        if (const auto misbehaviour = misbehaviour_.get()) return *misbehaviour;
        if (request.target == "/reader/internal/v1/host-admission-outcomes") return outcome(request);
        constexpr std::string_view kHosts = "/reader/internal/v1/hosts/", kStatus = "/trust-status";
        const std::string& target = request.target;
        if (!target.starts_with(kHosts) || !target.ends_with(kStatus)) return {.status = 404};
        // Relays send the digest of the host's key, which starts with the host's id.
        constexpr std::size_t kIdDigits = 32;
        return trust_status(target.substr(kHosts.size(), kIdDigits));
    }

    Answer outcome(const HttpServer::Request& request) const {
        const auto question = canonical::decode_canonical_limited(bytes_of(request.body)).value();
        const auto asked = canonical::as_map_entries(question).value();
        const std::uint64_t now = base::unix_time_ms();
        // Read once, so that the verdict and the reason agree even if a test changes the denial
        // meanwhile.
        const std::string denial = denial_.get();
        // Repeats the nonce, host and region of the question, so the relay can match the verdict
        // to its request. The verdict expires one minute after it is issued.
        Json body = {{"schema", "ZQ-host-admission-outcome-v1"},
                     {"request_nonce", hex_text(*asked.bytes_field("request_nonce"))},
                     {"verdict", denial.empty() ? "admitted" : "denied_definitive"},
                     {"host_id", *asked.text_field("host_id")},
                     {"pop_region", *asked.text_field("pop_region")},
                     {"issued_at_ms", now},
                     {"expires_at_ms", now + 60'000}};
        if (!denial.empty()) body["reason_class"] = denial;
        // Signed with the service's own key, not the account's. The relay learns the public half
        // from settings.
        const SignedDocument signed_outcome("ZQ-host-admission-outcome-v1", body, signer_);
        return {.body = Json{{"domain", "ZQ-host-admission-outcome-v1"},
                             {"canonical_body_hex", base::to_hex(signed_outcome.body)},
                             {"signature_hex", base::to_hex(signed_outcome.signature)}}
                            .dump()};
    }

    Answer trust_status(const std::string& host_id) const {
        // The time is 0 because only the account, key id and scope are taken from this snapshot,
        // and no times reach the answer.
        const Json snapshot = snapshot_body(4, 0, account_of_(host_id));
        const std::string scope = snapshot.at("canonical_scope_bytes");
        // Drops the first four characters of the scope, because the trust gate decodes the rest as
        // plain hex. Both epochs are 1, so a snapshot of epoch 1 or higher isn't stale.
        return {.body =
                    Json{{"account_id", snapshot.at("account_id")},
                         {"scope", {{"canonical_scope_bytes", scope.substr(4)}}},
                         {"active_account_key",
                          {{"key_id", snapshot.at("account_key_id")},
                           {"pubkey_digest",
                            base::to_hex(crypto::default_suite().transcript_hash(account_.canonical()))}}},
                         {"controller_state_epoch", 1},
                         {"min_floors", {{"snapshot_epoch", 1}}}}
                        .dump()};
    }

    const KeyHolder account_;
    const AccountOfHost account_of_;
    const KeyHolder signer_{77};
    const CertificateAuthority authority_;
    const TemporaryFolder folder_;
    base::Guarded<std::string> denial_;
    base::Guarded<std::optional<Answer>> misbehaviour_;
    base::Guarded<Duration> delay_;
    // Declared last, so it starts after the authority and the values that its handler reads exist,
    // and is destroyed before them.
    HttpServer http_{[this](const auto& request) { return answer(request); },
                     HttpServer::Tls{authority_.issue("IP:127.0.0.1"), authority_.certificate()}};
};

}  // namespace quillomar::testing
