#include "transport/identity.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/random.h>

#include <thread>

#include "base/clock.h"
#include "base/end_process.h"
#include "base/environment.h"
#include "base/secret_file.h"
#include "base/stored_file.h"
#include "base/system_call.h"
#include "crypto/identifiers.h"
#include "crypto/secret_buffer.h"

namespace quillomar::transport {
namespace {

using base::IoError;
using base::IoErrorKind;
using crypto::Secret32;
using namespace identity_error;

constexpr int kLoadAttempts = 50;
constexpr Duration kLoadPause = 2ms;
constexpr std::size_t kReadLimit = 65536;  // far more than any key file contains

struct Message {
    std::string operator()(const Io& e) const { return "identity io error: " + e.error.message(); }
    std::string operator()(const WrongLength& e) const {
        return fmt::format("device key file has wrong length: {} (expected {})", e.length, Secret32::size());
    }
    std::string operator()(const HomeUnresolved&) const {
        return "could not resolve $HOME for identity directory";
    }
};

std::expected<std::filesystem::path, IdentityError> in_state_folder(const char* name) {
    auto folder = base::state_folder();
    if (!folder) return fail(HomeUnresolved{});
    return *folder / name;
}

DeviceIdentity identity_of(const Secret32& secret, const std::filesystem::path& path) {
    crypto::Ed25519PublicKey public_key = crypto::default_suite().ed25519_public_from_secret(secret);
    return {crypto::derive_device_id_hex(public_key), path, secret, public_key};
}

/// Reads a file into memory that is wiped after use.
std::expected<crypto::SecretBuffer, IoError> read_secret(const std::filesystem::path& path) {
    TRY(base::FileDescriptor file, base::open_file(path, O_RDONLY));
    crypto::SecretBuffer content(kReadLimit);
    std::size_t length = 0;
    while (length < content.size()) {
        TRY(std::size_t count, base::retry_interrupted([&] {
                return ::read(file.get(), content.data() + length, content.size() - length);
            }));
        if (count == 0) break;
        length += count;
    }
    content.resize(length);
    return content;
}

Secret32 random_secret() {
    Secret32 secret;
    if (::getentropy(secret.data(), secret.size()) != 0)
        base::end_process("OS CSPRNG must be available for identity key generation");
    return secret;
}

/// Returns true if the file may still be incomplete: another program has created it but not written it yet,
/// or has just removed it after an error.
bool may_settle(const IdentityError& error) {
    if (std::holds_alternative<WrongLength>(error)) return true;
    const Io* io = std::get_if<Io>(&error);
    return io != nullptr &&
           (io->error.kind() == IoErrorKind::NotFound || io->error.kind() == IoErrorKind::UnexpectedEof);
}

}  // namespace

std::string message(const IdentityError& error) { return std::visit(Message{}, error); }

std::expected<std::filesystem::path, IdentityError> DeviceIdentity::default_path() {
    return in_state_folder("device.key");
}
std::expected<std::filesystem::path, IdentityError> DeviceIdentity::default_host_path() {
    return in_state_folder("host.key");
}

std::expected<DeviceIdentity, IdentityError> DeviceIdentity::load(const std::filesystem::path& path) {
    auto content = read_secret(path);
    if (!content) return fail(Io{content.error()});
    // A newline may follow the key. But a binary key may also end with this byte.
    if (content->size() > Secret32::size() && content->back() == '\n') content->pop_back();
    if (content->size() != Secret32::size()) return fail(WrongLength{content->size()});
    base::repair_secret_file_on_load(path, "identity key");
    return identity_of(Secret32(std::span<const std::uint8_t, Secret32::size()>(*content)), path);
}

std::expected<DeviceIdentity, IdentityError> DeviceIdentity::load_settled(const std::filesystem::path& path) {
    auto identity = load(path);
    for (int attempt = 1; attempt < kLoadAttempts && !identity && may_settle(identity.error()); ++attempt) {
        std::this_thread::sleep_for(kLoadPause);
        identity = load(path);
    }
    return identity;
}

std::expected<DeviceIdentity, IdentityError> DeviceIdentity::load_or_generate(
    const std::filesystem::path& path) {
    std::error_code unknown;
    if (std::filesystem::exists(std::filesystem::symlink_status(path, unknown))) return load_settled(path);
    Secret32 secret = random_secret();
    crypto::SecretBuffer content(secret.view().begin(), secret.view().end());
    content.push_back('\n');
    auto stored = base::store_new_secret(path, content);
    if (stored) return identity_of(secret, path);
    const IoError& error = stored.error().error;
    if (error.kind() == IoErrorKind::AlreadyExists) return load_settled(path);
    return fail(Io{error});
}

}  // namespace quillomar::transport
