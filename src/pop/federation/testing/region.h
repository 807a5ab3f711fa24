#pragma once

#include <unistd.h>

#include <fstream>

#include "base/hex.h"
#include "base/testing/environment.h"
#include "base/testing/loopback.h"
#include "base/testing/temporary_folder.h"
#include "pop/federation/testing/certificates.h"
#include "pop/federation_settings.h"
#include "transport/testing/keys.h"

namespace quillomar::testing {

/// The configuration of the relay of one region. All relays run on this machine, each on its own port for UDP
/// and for its tunnels.
class Region {
 public:
    Region(std::string name, int number) : name_(std::move(name)) {
        // Below the ephemeral ports, and different for tests that run at the same time.
        address_ = kLoopback;
        address_.port = static_cast<std::uint16_t>(10000 + ::getpid() % 5000 * 4 + number);
        secret_ = seed(static_cast<std::uint8_t>(number + 50));
    }

    /// For tests in which each relay has its own address.
    Region(std::string name, int number, const base::SocketAddress& address)
        : Region(std::move(name), number) {
        address_ = address;
    }

    const std::string& name() const { return name_; }
    const crypto::Secret32& secret() const { return secret_; }
    const TunnelCertificate& certificate() const { return certificate_; }
    pop::FederationPeer as_peer() const { return {name_, address_}; }

    void write_files(const TemporaryFolder& folder) const {
        write(folder / (name_ + ".cert"), certificate_.certificate);
        write(folder / (name_ + ".key"), certificate_.key);
        write(folder / (name_ + ".pem"), certificate_.certificate);
        write(folder / (name_ + ".fedpub"),
              base::to_hex(crypto::default_suite().ed25519_public_from_secret(secret_)) + "\n");
        write(folder / (name_ + ".restart_epoch"), "1\n");
    }
    void set_environment(ScopedEnvironment& environment, const TemporaryFolder& folder) const {
        environment.set("QUILLOMAR_FED_TUNNEL", "on");
        environment.set("QUILLOMAR_FED_TUNNEL_CERT", (folder / (name_ + ".cert")).string());
        environment.set("QUILLOMAR_FED_TUNNEL_KEY", (folder / (name_ + ".key")).string());
        environment.set("QUILLOMAR_FED_TUNNEL_LISTEN", address_.text());
        environment.set("QUILLOMAR_FED_TUNNEL_PEER_CERT_DIR", folder.path().string());
        environment.set("QUILLOMAR_FED_RESTART_EPOCH_PATH", (folder / (name_ + ".restart_epoch")).string());
    }

 private:
    static void write(const std::filesystem::path& path, const std::string& text) {
        std::ofstream(path) << text;
    }

    const std::string name_;
    const TunnelCertificate certificate_ = make_certificate();
    base::SocketAddress address_;
    crypto::Secret32 secret_;
};

}  // namespace quillomar::testing
