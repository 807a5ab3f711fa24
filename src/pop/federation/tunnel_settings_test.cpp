/*
 * The tests write certificates and keys to a temporary folder, point the environment variables at
 * them and load the settings from there. The fixture's constructor sets up a valid configuration
 * for two peers, HK and CN; each test then breaks or repairs single parts of it. Changes to the
 * environment, the files and the peer list last until the end of a test, so the order of the steps
 * within a test matters. Expected messages are compared with what was logged to stderr.
 */
#include "pop/federation/tunnel_settings.h"

#include <gmock/gmock.h>

#include <fstream>

#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"
#include "pop/federation/testing/certificates.h"

namespace quillomar::pop {
namespace {

using ::testing::HasSubstr;
using ::testing::internal::CaptureStderr;
using ::testing::internal::GetCapturedStderr;

class TunnelSettingsTest : public ::testing::Test {
 protected:
    TunnelSettingsTest() {
        write("cert", own.certificate);
        write("key", testing::make_certificate().key + own.key);  // the last key is used
        // Here too the file holds an unrelated certificate first, so that a test can tell whether
        // the last one was chosen.
        write("HK.pem", testing::make_certificate().certificate + hk.certificate);
        write("CN.pem", testing::make_certificate().certificate);
        environment.set("QUILLOMAR_FED_TUNNEL_CERT", path("cert"));
        environment.set("QUILLOMAR_FED_TUNNEL_KEY", path("key"));
        environment.set("QUILLOMAR_FED_TUNNEL_LISTEN", "10.0.0.1:21240");
        environment.set("QUILLOMAR_FED_TUNNEL_PEER_CERT_DIR", folder.path().string());
    }

    std::string path(const char* name) const { return (folder / name).string(); }
    void write(const char* name, const std::string& text) const { std::ofstream(folder / name) << text; }
    // Loads the settings once and returns the log. It also checks that the log is empty exactly if
    // settings were returned, so a silent failure or a warning alongside usable settings fails the
    // calling test.
    std::string failure() const {
        CaptureStderr();
        const bool usable = read_tunnel_settings(peers).has_value();
        std::string log = GetCapturedStderr();
        EXPECT_EQ(usable, log.empty());
        return log;
    }

    testing::TemporaryFolder folder;
    testing::ScopedEnvironment environment;
    const testing::TunnelCertificate own = testing::make_certificate();
    const testing::TunnelCertificate hk = testing::make_certificate();
    std::vector<FederationPeer> peers = {parse_federation_peer_arg("HK=10.0.0.2:21240").value(),
                                         parse_federation_peer_arg("CN=10.0.0.3:21240").value()};
};

TEST_F(TunnelSettingsTest, PinTheLastCertificateOfEachPeer) {
    const auto settings = read_tunnel_settings(peers);
    ASSERT_TRUE(settings);
    EXPECT_EQ(settings->listen.text(), "10.0.0.1:21240");
    const auto& pinned = settings->identity.pinned_peers;
    ASSERT_EQ(pinned.size(), 2u);
    // The expected value comes from the second certificate of HK.pem alone, so pinning the first
    // one would fail here.
    EXPECT_EQ(pinned[0].certificate, load_pinned_certificate("HK", hk.certificate, {})->certificate);
}

TEST_F(TunnelSettingsTest, ReportWhatIsWrong) {
    // The port is missing.
    environment.set("QUILLOMAR_FED_TUNNEL_LISTEN", "10.0.0.1");
    EXPECT_THAT(failure(), HasSubstr("WARN QUILLOMAR_FED_TUNNEL_LISTEN=10.0.0.1 not a SocketAddr ("));
    // The listen address is still invalid, yet the unset key is the only thing reported, so unset
    // variables are found before the address is parsed.
    environment.unset("QUILLOMAR_FED_TUNNEL_KEY");
    EXPECT_EQ(failure(),
              "WARN federated tunnel enabled but QUILLOMAR_FED_TUNNEL_KEY unset; skipping tunnel runtime\n");
    // The address must be valid again, as otherwise its warning would hide the one about the key
    // file.
    environment.set("QUILLOMAR_FED_TUNNEL_LISTEN", "10.0.0.1:1");
    environment.set("QUILLOMAR_FED_TUNNEL_KEY", path("none"));
    EXPECT_EQ(failure(),
              "WARN cannot read tunnel key " + path("none") + ": No such file or directory (os error 2)\n");

    const std::string invalid =
        "WARN tunnel identity (cert/key/allowlist) invalid; skipping tunnel runtime\n";
    // This file can be read but holds a certificate instead of a key.
    environment.set("QUILLOMAR_FED_TUNNEL_KEY", path("cert"));
    EXPECT_EQ(failure(), invalid);
    // A well-formed key, but it belongs to the certificate of HK and not to our own.
    write("other", hk.key);
    environment.set("QUILLOMAR_FED_TUNNEL_KEY", path("other"));
    EXPECT_EQ(failure(), invalid);
    // Proves that the failures above came from the key alone.
    environment.set("QUILLOMAR_FED_TUNNEL_KEY", path("key"));
    EXPECT_EQ(failure(), "");
    peers[1].address = base::SocketAddress::parse("[::ffff:10.0.0.2]:9").value();
    EXPECT_EQ(failure(), invalid);

    // The address clash from above still exists, so this also shows that an unreadable peer
    // certificate is reported first.
    write("HK.pem", "nothing");
    EXPECT_EQ(failure(), "WARN peer cert " + path("HK.pem") +
                             " is not a valid PEM certificate; skipping tunnel runtime\n");
}

TEST_F(TunnelSettingsTest, RegionWithoutAKeyIsntTrusted) {
    // Two hex digits make a byte, so 62 digits give the 31 bytes in the message. CN has no key
    // file at all, which is logged only as INFO.
    write("HK.fedpub", std::string(62, '0'));
    CaptureStderr();
    EXPECT_TRUE(load_pinned_home_status_keys(peers).empty());
    EXPECT_EQ(GetCapturedStderr(),
              "WARN fed-home-status pinned key HK.fedpub invalid: hex field must decode to 32 bytes, got 31\n"
              "INFO fed-home-status: no pinned key for CN (its status is rejected until provisioned)\n");
    // 64 digits give 32 bytes. Surrounding whitespace and upper case are accepted.
    write("HK.fedpub", " " + std::string(64, 'A') + "\n");
    write("CN.fedpub", std::string(64, 'b'));
    EXPECT_EQ(load_pinned_home_status_keys(peers).size(), 2u);
}

}  // namespace
}  // namespace quillomar::pop
