#include "host/daemon/version_detail.h"

#include <fmt/format.h>
#include <openssl/crypto.h>
#include <opus.h>
#include <sodium.h>
#include <sys/stat.h>
#include <vpx/vpx_encoder.h>

#include <nlohmann/json.hpp>

#include "base/build_info.h"
#include "base/files.h"
#include "codec/libvpx_library.h"
#include "host/daemon/configuration.h"
#include "host/service/host_status.h"
#include "host/service/state_files.h"
#include "transport/identity.h"

namespace quillomar::host {
namespace {

using Json = nlohmann::json;

using Rows = std::vector<std::pair<std::string_view, std::string>>;

Rows build_rows() {
    const std::string libsodium = fmt::format("libsodium {}", sodium_version_string());
    return {
        {"quillomar-host", std::string(base::kVersion)},
        {"source commit", std::string(base::kSourceCommit)},
        {"build profile", std::string(base::kBuildProfile)},
        {"compiler", __VERSION__},
        {"libvpx interface", std::to_string(VPX_ENCODER_ABI_VERSION)},
        {"linked libvpx", codec::libvpx_summary()},
        {"libvpx build config", vpx_codec_build_config()},
        {"Opus", opus_get_version_string()},
        {"X25519", libsodium},
        {"Ed25519", libsodium},
        {"ChaCha20-Poly1305", libsodium},
        {"HKDF-SHA-256", libsodium},
        {"Argon2id", libsodium},
        {"ML-KEM-768", "built in"},
        {"SHA-3", OpenSSL_version(OPENSSL_VERSION)},
        {"random numbers", libsodium},
    };
}

std::string identity_file_access(const std::filesystem::path& path) {
    struct stat status{};
    if (::stat(path.c_str(), &status) != 0) return "not created yet";
    const unsigned mode = status.st_mode & 07777;
    return (mode & 077) != 0 ? fmt::format("EXPOSED (mode {:04o})", mode) : "user-only";
}

void add_identity_rows(Rows& rows) {
    const auto path = transport::DeviceIdentity::default_host_path();
    if (!path) {
        rows.emplace_back("identity store", fmt::format("unresolved ({})", transport::message(path.error())));
        return;
    }
    rows.emplace_back("identity store", path->string());
    rows.emplace_back("identity file access", identity_file_access(*path));
}

/// Reads the status file that the daemon writes.
std::optional<std::string> read_status_file() {
    const auto text = base::read_text_file(host_status_path().value_or(""), kMaxStateFileLen);
    return text ? std::optional(*text) : std::nullopt;
}

template <typename T>
std::optional<T> field(const Json& object, const char* key) {
    const auto found = object.find(key);
    if (found == object.end()) return std::nullopt;
    const T* value = found->template get_ptr<const T*>();
    return value ? std::optional(*value) : std::nullopt;
}

std::string registration_status() {
    const auto text = read_status_file();
    if (!text) return "unknown (no host_status.json; daemon not running?)";
    const Json status = Json::parse(*text, nullptr, false);
    if (status.is_discarded()) return "unknown (host_status.json unreadable)";
    const Json registration = status.is_object() ? status.value("registration", Json()) : Json();
    const auto state = registration.is_object() ? field<std::string>(registration, "state") : std::nullopt;
    if (!state) return "unknown (status written by a host without registration state)";

    std::string line = *state;
    if (const auto reason = field<std::string>(registration, "state_reason")) {
        const auto detail = field<std::string>(registration, "state_detail");
        line += fmt::format(" ({}{})", *reason, detail ? ": " + *detail : "");
    }
    if (const auto written = field<Json::number_unsigned_t>(status, "written_at_ms")) {
        line += fmt::format(", status written_at_ms={}", *written);
    }
    return line;
}

std::string trust_status() {
    const Json status = Json::parse(read_status_file().value_or(""), nullptr, false);
    const Json trust = status.is_object() ? status.value("trust", Json()) : Json();
    const auto verified = trust.is_object() ? field<bool>(trust, "verified") : std::nullopt;
    if (!verified) return "unknown — no host_status.json (daemon not running?)";

    const auto mode = field<std::string>(trust, "enrollment_mode").value_or("unknown");
    const auto written = field<Json::number_unsigned_t>(status, "written_at_ms").value_or(0);
    const std::string facts = fmt::format("(verified={}, written_at_ms={})", *verified, written);
    if (mode == "observe") {
        const auto issue = field<std::string>(trust, "observe_issue");
        return fmt::format("enrollment enforcement DISABLED (observe mode){} {}",
                           issue ? "; enforcement would refuse: " + *issue : "", facts);
    }
    if (const auto refusal = field<std::string>(trust, "refusal")) {
        return fmt::format("REFUSING ALL CONTROLLERS (enforce): {} {}", *refusal, facts);
    }
    return fmt::format("enrollment mode {}; verified={} (written_at_ms={})", mode, *verified, written);
}

}  // namespace

std::string version_detail_text() {
    Rows rows = build_rows();
    add_identity_rows(rows);
    rows.insert(rows.end(), {
                                {"identity protection",
                                 "plaintext Ed25519 seed; mode 0600 at create; group/other bits cleared on "
                                 "load (load continues with "
                                 "a warning if chmod fails)"},
                                {"v4 registration (env)",
                                 v4_registration_off()
                                     ? "OFF: diagnostic mode (no POP registration, every session refused)"
                                     : "on (v4 admission only, no v2/v3 fallback)"},
                                {"registration (daemon)", registration_status()},
                                {"trust (daemon status)", trust_status()},
                            });
    std::string text;
    for (const auto& [label, value] : rows) text += fmt::format("{:<23}{}\n", label, value);
    return text;
}

}  // namespace quillomar::host
