#include "client/trust/trust_state.h"

#include <fcntl.h>
#include <fmt/format.h>

#include <limits>
#include <map>

#include "base/clock.h"
#include "base/environment.h"
#include "base/file_lock.h"
#include "base/files.h"
#include "base/hex.h"
#include "base/record_fields.h"
#include "base/secret_file.h"
#include "base/stored_file.h"
#include "base/strings.h"
#include "canonical/public_key.h"
#include "client/account/login_companions.h"
#include "client/keys/account_key_files.h"
#include "client/trust/trust_errors.h"

namespace quillomar::client {
namespace {

using Error = TrustBridgeErrorInfo;

constexpr std::size_t kMaxFileSize = 1 << 20;
constexpr std::size_t kCanonicalLen = std::tuple_size_v<crypto::CanonicalPublicKey>;

std::filesystem::path current_path() { return trust_state_path(AccountKeyFiles::current().suffix); }

std::unexpected<Error> persistence_error(std::string_view what, const base::IoError& error) {
    return trust_error("persistence_error", fmt::format("{}: {}", what, error.message()));
}
std::unexpected<Error> invalid(std::string message) {
    return trust_error("invalid_bundle", std::move(message));
}

/// Visits the entries of a record, in the order in which they are stored.
template <typename Key, typename Entry>
void entries_of_key(Key& key, Entry&& entry) {
    entry("controller.account_id", key.account_id);
    entry("controller.controller_key_id", key.controller_key_id);
    entry("controller.canonical_controller_pubkey", key.canonical_controller_pubkey);
    entry("controller.controller_pubkey_digest", key.controller_pubkey_digest);
    entry("controller.created_at_ms", key.created_at_ms);
    entry("controller.key_storage_backend", key.key_storage_backend);
    entry("controller.non_exportable_private_key_ref", key.non_exportable_private_key_ref);
}
/// Like entries_of_key(), but for a record whose fields are all entries.
template <typename Record, typename Entry>
void entries_of(std::string_view name, Record& record, Entry&& entry) {
    base::each_field(record, [&](std::string_view field, auto& value) {
        entry(fmt::format("{}.{}", name, field), value);
    });
}

class EntryWriter {
 public:
    void operator()(std::string_view name, std::string value) {
        std::ranges::replace_if(value, [](char c) { return c == '\r' || c == '\n'; }, ' ');
        text_ += fmt::format("{}={}\n", name, value);
    }
    void operator()(std::string_view name, const std::optional<std::string>& value) {
        (*this)(name, value.value_or(""));
    }
    void operator()(std::string_view name, std::uint64_t value) { (*this)(name, std::to_string(value)); }
    void operator()(std::string_view name, std::int64_t value) {
        (*this)(name, std::to_string(std::max<std::int64_t>(value, 0)));
    }

    const std::string& text() const { return text_; }

 private:
    std::string text_;
};

/// Fills records with the entries of a file. Remembers the first error.
class EntryReader {
 public:
    static std::expected<EntryReader, Error> read(std::string_view text) {
        EntryReader reader;
        while (!text.empty()) {
            const std::size_t end = std::min(text.find('\n'), text.size());
            std::string_view line = text.substr(0, end);
            text.remove_prefix(std::min(end + 1, text.size()));
            if (line.ends_with('\r')) line.remove_suffix(1);
            if (base::trim(line).empty()) continue;
            const std::size_t equals = line.find('=');
            if (equals == std::string_view::npos) return invalid("malformed trust state line");
            reader.values_[std::string(line.substr(0, equals))] = line.substr(equals + 1);
        }
        return reader;
    }

    bool has(const std::string& name) const { return values_.contains(name); }
    /// Returns an empty string if the entry is missing.
    std::string text(const std::string& name) const {
        const auto found = values_.find(name);
        return found == values_.end() ? "" : found->second;
    }

    void operator()(const std::string& name, std::string& value) {
        if (!has(name)) return fault("missing field: " + name);
        value = text(name);
    }
    void operator()(const std::string& name, std::optional<std::string>& value) {
        if (!text(name).empty()) value = text(name);
    }
    void operator()(const std::string& name, std::uint64_t& value) {
        if (!has(name)) return fault("missing field: " + name);
        const auto number = base::parse_u64(text(name));
        if (!number) return fault("invalid integer field: " + name);
        value = *number;
    }
    void operator()(const std::string& name, std::int64_t& value) {
        std::uint64_t number = 0;
        (*this)(name, number);
        value = static_cast<std::int64_t>(
            std::min<std::uint64_t>(number, std::numeric_limits<std::int64_t>::max()));
    }

    Outcome<Error> outcome() const {
        if (fault_) return invalid(*fault_);
        return {};
    }

 private:
    void fault(std::string text) {
        if (!fault_) fault_ = std::move(text);
    }

    std::map<std::string, std::string> values_;
    std::optional<std::string> fault_;
};

std::expected<TrustState, Error> parse(std::string_view text) {
    TRY(EntryReader reader, EntryReader::read(text));
    TrustState state;
    if (reader.has("controller.account_id")) {
        ControllerKeySummary& key = state.controller.emplace();
        reader("controller.canonical_controller_pubkey", key.canonical_controller_pubkey);
        TRY_DO(reader.outcome());
        TRY(const Bytes canonical_key, parse_trust_hex(key.canonical_controller_pubkey, kCanonicalLen));
        key.controller_raw_pubkey_hex = base::to_hex(ByteView(canonical_key).last(32));
        entries_of_key(key, reader);
    }
    if (reader.has("enrollment.request_id")) entries_of("enrollment", state.enrollment.emplace(), reader);
    if (reader.has("latch.account_id")) entries_of("latch", state.latch.emplace(), reader);
    TRY_DO(reader.outcome());
    state.account_id = reader.text("account_id");

    for (std::string keys = reader.text("verified_controller_pubkeys"); !keys.empty();) {
        const std::size_t comma = keys.find(',');
        state.verified_controller_pubkeys.push_back(keys.substr(0, comma));
        TRY_DO(parse_trust_hex(state.verified_controller_pubkeys.back(), kCanonicalLen));
        if (comma == keys.size() - 1) return invalid(fmt::format("expected {} hex bytes", kCanonicalLen));
        keys = comma == std::string::npos ? "" : keys.substr(comma + 1);
    }
    const std::string blob = reader.text("controller.sealed_blob");
    TRY(state.controller_sealed_blob, parse_trust_hex(blob, base::trim(blob).size() / 2));
    return state;
}

Outcome<Error> store(const TrustState& state, const std::filesystem::path& path) {
    EntryWriter writer;
    writer("version", std::uint64_t{1});
    if (state.controller) {
        entries_of_key(*state.controller, writer);
        if (!state.controller_sealed_blob.empty()) {
            writer("controller.sealed_blob", base::to_hex(state.controller_sealed_blob));
        }
    }
    if (state.enrollment) entries_of("enrollment", *state.enrollment, writer);
    if (state.latch) entries_of("latch", *state.latch, writer);
    if (!state.account_id.empty()) writer("account_id", state.account_id);
    writer("verified_controller_pubkeys",
           fmt::format("{}", fmt::join(state.verified_controller_pubkeys, ",")));

    if (writer.text().size() > kMaxFileSize) {  // otherwise it couldn't be read again
        return persistence_error("failed to write trust state", base::IoError::os(EFBIG));
    }
    base::remove_stale_temporaries(path, 600s);
    const auto stored = base::store_file(path, bytes_of(writer.text()));
    if (stored) return {};
    const bool written = stored.error().step == base::StoreError::Step::Publish;
    return persistence_error(written ? "failed to commit trust state" : "failed to write trust state",
                             stored.error().error);
}

struct Loaded {
    TrustState state;
    /// Older versions also stored their last verification. It must be removed from the disk.
    bool has_verification = false;
};

std::expected<Loaded, Error> load(const std::filesystem::path& path) {
    const auto text = base::read_text_file(path, kMaxFileSize);
    if (!text) {
        if (text.error().kind() == base::IoErrorKind::NotFound) return Loaded();
        return persistence_error("failed to read trust state", text.error());
    }
    base::repair_secret_file_on_load(path, "trust state");
    TRY(TrustState state, parse(*text));
    return Loaded{std::move(state), ("\n" + *text).find("\nlast_verify.") != std::string::npos};
}

Outcome<Error> rename_file(const std::filesystem::path& file, const std::filesystem::path& new_name) {
    std::error_code error;
    std::filesystem::rename(file, new_name, error);
    if (!error || error == std::errc::no_such_file_or_directory) return {};
    return persistence_error("failed to rename " + file.string(), base::IoError::os(error.value()));
}

}  // namespace

std::filesystem::path trust_state_path(std::string_view suffix) {
    const std::string name = fmt::format("trust-state-v1{}.txt", suffix);
    if (const auto chosen = base::data_home()) return *chosen / name;
    if (const auto folder = base::environment("QUILLOMAR_TRUST_STATE_DIR"))
        return std::filesystem::path(*folder) / name;
    return base::application_support_folder() / name;
}

std::expected<TrustState, Error> read_trust_state(const std::filesystem::path& path) {
    TRY(Loaded loaded, load(path));
    return std::move(loaded.state);
}

std::expected<TrustState, Error> trust_state() {
    TRY(Loaded loaded, load(current_path()));
    if (loaded.has_verification) (void)change_trust_state([](TrustState&) { return Outcome<Error>(); });
    return std::move(loaded.state);
}

Outcome<Error> change_trust_state(const TrustStateChange& change) {
    const std::filesystem::path path = current_path();
    if (auto made = base::create_folders(path.parent_path()); !made)
        return persistence_error("failed to create trust state directory", made.error());
    const auto lock = base::FileLock::acquire_to_change(path);
    if (!lock)
        return trust_error("persistence_error", "failed to lock trust state: " + describe(lock.error()));
    TRY(Loaded loaded, load(path));
    TRY_DO(change(loaded.state));
    return store(loaded.state, path);
}

std::expected<std::optional<std::string>, Error> back_up_trust_state() {
    constexpr int kMaxCopies = 100;
    const std::filesystem::path path = current_path();
    const auto content = base::read_file(path, kMaxFileSize);
    if (!content) {
        if (content.error().kind() == base::IoErrorKind::NotFound) return std::nullopt;
        return persistence_error("failed to read trust state for backup", content.error());
    }
    const std::string name = fmt::format("{}{}", kTrustStateBackup, base::unix_time_ms());
    for (int i = 0; i < kMaxCopies; ++i) {
        const auto copy = path.parent_path() / (i == 0 ? name + ".bak" : fmt::format("{}-{}.bak", name, i));
        const auto stored = base::store_new_secret(copy, *content);
        if (stored) return copy.string();
        if (stored.error().error.kind() == base::IoErrorKind::AlreadyExists) continue;
        const bool created = stored.error().step != base::StoreError::Step::Create;
        return persistence_error(
            created ? "failed to write trust state backup" : "failed to create trust state backup",
            stored.error().error);
    }
    return trust_error("persistence_error", "no free trust state backup name");
}

std::optional<std::string> account_in_damaged_trust_state(const std::filesystem::path& path) {
    const Bytes content = base::read_file(path, kMaxFileSize).value_or(Bytes());
    const std::string text(content.begin(), content.end());
    for (const std::string_view name : {"\ncontroller.account_id=", "\naccount_id="}) {
        const std::size_t entry = text.find(name);
        if (entry == std::string::npos) continue;
        const std::size_t start = entry + name.size(), end = text.find('\n', start);
        if (end != std::string::npos && end > start) return text.substr(start, end - start);
    }
    return std::nullopt;
}

std::expected<std::optional<std::string>, Error> back_up_damaged_trust_state() {
    const std::filesystem::path path = current_path();
    if (load(path)) return std::nullopt;
    const auto content = base::read_file(path, kMaxFileSize);
    // A file that belongs to another user, such as root, can't be copied, but it can be renamed.
    const bool is_foreign = !content && (content.error().kind() == base::IoErrorKind::PermissionDenied ||
                                         content.error().kind() == base::IoErrorKind::IsADirectory);
    if (!content && !is_foreign) return std::nullopt;

    const AccountKeyFiles files = AccountKeyFiles::current();
    const std::string extension = fmt::format("{}.bak", base::unix_time_ms());
    if (files.suffix.empty() && files.account_id != account_in_damaged_trust_state(path)) {
        // The device key could belong to another account, which has used this computer before.
        const std::filesystem::path key = files.device_key().value_or("");
        TRY_DO(rename_file(key, key.string() + "." + extension));
    }
    std::optional<std::string> backup;
    if (is_foreign) {
        backup = (path.parent_path() / (std::string(kTrustStateBackup) + extension)).string();
        TRY_DO(rename_file(path, *backup));
        // The file's lock probably belongs to the same user.
        const std::filesystem::path lock = path.string() + ".lock";
        std::error_code ignored;
        if (!base::open_file(lock, O_RDWR)) std::filesystem::remove(lock, ignored);
    } else {
        TRY(backup, back_up_trust_state());
    }
    // Records the account, otherwise the next one that signs in could take over its device key.
    TRY_DO(store({.account_id = files.account_id.value_or("")}, path));
    return backup;
}

std::expected<Bytes, Error> parse_trust_hex(std::string_view text, std::size_t length) {
    text = base::trim(text);
    if (text.size() % 2 != 0) return invalid("hex string must have an even length");
    auto bytes = base::from_hex(text);
    if (!bytes) return invalid("invalid hex character");
    if (bytes->size() != length) return invalid(fmt::format("expected {} hex bytes", length));
    return *std::move(bytes);
}

}  // namespace quillomar::client
