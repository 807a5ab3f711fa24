#pragma once

#include <nlohmann/json.hpp>

#include "base/testing/http_server.h"
#include "crypto/identifiers.h"
#include "host/admission/testing/account.h"

namespace quillomar::e2e {

/// An account with one host, as the account service shows it to that host.
class AccountStandIn {
 public:
    explicit AccountStandIn(const crypto::Ed25519PublicKey& host_key)
        : host_key_(host_key), host_id_(crypto::derive_device_id_hex(host_key)) {
        trust({testing::KeyHolder(1)});
    }

    /// What the host's environment needs to belong to the account.
    void configure(testing::ScopedEnvironment& environment) const {
        environment.set("QUILLOMAR_BACKEND_API_BASE", service_.url() + "/");
        environment.set("QUILLOMAR_HOST_ACCOUNT_ID", "owner@example.com");
        environment.set("QUILLOMAR_HOST_ACCOUNT_NUMBER", kNumber);
        environment.set("QUILLOMAR_ACCOUNT_SNAPSHOT_VERIFY_PUBKEYS_HEX", signer_.hex());
        environment.set("QUILLOMAR_HOST_TRUST_BINDING_MODE", "enforce");
    }

    /// Whom the account trusts from now on.
    void trust(const std::vector<testing::KeyHolder>& controllers) {
        state_.change([&](State& state) {
            ++state.epoch;
            state.controllers.clear();
            for (const auto& controller : controllers) {
                state.controllers.push_back(testing::access_entry(controller));
            }
        });
    }

    std::size_t requests_for(const std::string& what) const {
        const auto requests = service_.requests();
        return std::ranges::count_if(requests, [&](const auto& request) {
            return request.target == "/api/me/hosts/" + host_id_ + "/" + what;
        });
    }

 private:
    static constexpr const char* kNumber = "10000001";
    struct State {
        std::uint64_t epoch = 5;
        nlohmann::json controllers = nlohmann::json::array();
    };
    using Answer = testing::HttpServer::Answer;

    Answer answer(const testing::HttpServer::Request& request) const {
        if (request.target.ends_with("/trust-snapshot")) return {.body = snapshot()};
        if (request.target.ends_with("/enrollment-binding")) return {.body = binding()};
        return {};
    }
    std::string snapshot() const {
        const State state = state_.get();
        auto body = testing::snapshot_body(4, base::unix_time_ms());
        body["epoch"] = state.epoch;
        body["governance_controllers"] = state.controllers;
        return testing::signed_snapshot(body, signer_);
    }
    std::string binding() const {
        return testing::signed_binding(testing::binding_body(host_id_, host_key_, base::unix_time_ms()),
                                       signer_);
    }

    const testing::KeyHolder signer_{9};
    const crypto::Ed25519PublicKey host_key_;
    const std::string host_id_;
    base::Guarded<State> state_;
    testing::HttpServer service_{[this](const auto& request) { return answer(request); }};
};

}  // namespace quillomar::e2e
