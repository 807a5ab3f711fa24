#include "app/core/sign_in/pending_enrolment.h"

#include <fmt/format.h>
#include <sys/stat.h>

#include <QDateTime>
#include <cmath>

#include "app/core/common/app_logger.h"
#include "app/core/common/json_members.h"
#include "base/environment.h"
#include "base/hex.h"
#include "base/json_part.h"
#include "base/secret_file.h"
#include "base/stored_file.h"
#include "crypto/suite.h"

namespace quillomar::app {
namespace {

namespace fs = std::filesystem;
using base::JsonValue;

constexpr std::size_t kMaxFileSize = 1024 * 1024;
constexpr std::uint64_t kLastGeneration = std::uint64_t{1} << 40;
constexpr std::chrono::duration<double> kConfirmationWindow = 660s;
constexpr std::chrono::duration<double> kClockTolerance = 120s;
constexpr std::chrono::duration<double> kStaleAfter = std::chrono::days(7);

std::string checksum_of(std::string_view payload) {
    return base::to_hex(crypto::default_suite().transcript_hash(bytes_of(payload)));
}

template <typename Number>
std::optional<Number> read_number(const JsonValue& value) {
    const auto number = base::read_part<Number>(value);
    return number ? std::optional(*number) : std::nullopt;
}

std::string to_json(const PendingPasskeyEnrolment& record) {
    const auto created_at = std::chrono::floor<std::chrono::milliseconds>(record.created_at);
    const QDateTime time = QDateTime::fromMSecsSinceEpoch(created_at.time_since_epoch().count()).toUTC();
    JsonValue::List codes;
    for (const std::string& code : record.recovery_codes) codes.push_back({code});
    JsonValue uptime;
    if (record.uptime_at_save)
        uptime = {JsonValue::OtherNumber{fmt::format("{:.3f}", *record.uptime_at_save)}};
    const JsonValue::Object payload = {{"api_base_url", {record.api_base_url}},
                                       {"ack_token", {record.ack_token}},
                                       {"recovery_codes", {std::move(codes)}},
                                       {"created_at", {time.toString(Qt::ISODateWithMs).toStdString()}},
                                       {"uptime_seconds_at_save", std::move(uptime)},
                                       {"generation", {record.generation}}};
    const std::string text = base::json_text({payload});
    return fmt::format(R"({{"version":2,"checksum":"{}","payload":{}}})", checksum_of(text), text);
}

/// Returns std::nullopt if the record is damaged.
std::optional<PendingPasskeyEnrolment> read_record(std::string_view text) {
    const auto json = base::parse_json(text);
    const auto* const file = json ? as<JsonValue::Object>(*json) : nullptr;
    if (!file) return std::nullopt;
    const JsonValue& payload = member(*file, "payload");
    const auto* const fields = as<JsonValue::Object>(payload);
    if (!fields || text_member(*file, "checksum") != checksum_of(base::json_text(payload)))
        return std::nullopt;

    const std::string base_url = text_member(*fields, "api_base_url");
    const auto* const ack_token = as<std::string>(member(*fields, "ack_token"));
    const JsonValue& codes = member(*fields, "recovery_codes");
    const auto created_at = base::parse_rfc3339(text_member(*fields, "created_at"));
    if (base_url.empty() || !ack_token || !as<JsonValue::List>(codes) || !created_at) return std::nullopt;
    const auto generation = read_number<std::uint64_t>(member(*fields, "generation")).value_or(0);
    return PendingPasskeyEnrolment{
        .api_base_url = base_url,
        .ack_token = *ack_token,
        .recovery_codes = texts_of(codes),
        .created_at = *created_at,
        .uptime_at_save = read_number<double>(member(*fields, "uptime_seconds_at_save")),
        .generation = generation > kLastGeneration ? 0 : generation};
}

template <typename... Values>
void log(fmt::format_string<Values...> format, Values&&... values) {
    log_info("passkey-setup", fmt::format(format, std::forward<Values>(values)...));
}

/// Returns the file that remains if saving is interrupted.
fs::path temporary_file() { return pending_enrolment_file() += ".tmp"; }

void move_aside(const fs::path& file) {
    const fs::path target = fs::path(file) += ".corrupt";
    std::error_code failed;
    fs::rename(file, target, failed);
    failed ? log("quarantine failed: {}", failed.message())
           : log("unreadable record quarantined at {}", target.string());
}

enum class Damaged { MoveAside, Ignore };

std::expected<std::optional<PendingPasskeyEnrolment>, std::string> read_pending_enrolment_file(
    const fs::path& file, Damaged damaged) {
    const auto text = base::read_file(file, kMaxFileSize);
    if (!text) {
        if (text.error().kind() == base::IoErrorKind::NotFound) return std::nullopt;
        log("record unreadable at {}", file.string());
        return fail(fmt::format("{}: {}", file.string(), text.error().message()));
    }
    auto record = read_record(text_of(*text));
    if (record || damaged == Damaged::Ignore) return record;
    move_aside(file);
    return fail(fmt::format("{}: record is damaged and was moved aside", file.string()));
}

std::uint64_t next_enrolment_generation() {
    std::uint64_t highest = 0;
    for (const fs::path& file : {pending_enrolment_file(), temporary_file()}) {
        const auto record = read_pending_enrolment_file(file, Damaged::Ignore);
        if (record && *record) highest = std::max(highest, (*record)->generation);
    }
    return std::min(highest + 1, kLastGeneration);
}

/// Some file systems ignore permissions without reporting an error.
Outcome<base::IoError> check_is_private(const base::FileDescriptor& file) {
    struct stat status{};
    if (::fstat(file.get(), &status) != 0) return fail(base::IoError::last());
    if ((status.st_mode & 077) == 0) return {};
    return fail(base::IoError::custom(base::IoErrorKind::Unsupported,
                                      fmt::format("mode is {:o}, expected 600", status.st_mode & 0777)));
}

/// Writes to a temporary file next to the old one. load_pending_enrolment() also reads it, in case saving is
/// interrupted.
Outcome<base::IoError> store(const std::string& text) {
    const fs::path file = pending_enrolment_file(), temporary = temporary_file();
    TRY_DO(base::create_folders(base::folder_of(file)));
    ::unlink(temporary.c_str());
    TRY(auto created, base::create_new_secret_file(temporary));
    base::PendingFile pending(std::move(created), temporary, file);
    TRY_DO(check_is_private(pending.file()));
    TRY_DO(base::write_all(pending.file(), bytes_of(text)));
    TRY_DO(base::flush_to_disk(pending.file()));
    return pending.publish();
}

}  // namespace

fs::path pending_enrolment_file() {
    return base::application_support_folder() / "pending-passkey-enrolment.json";
}

PendingEnrolmentState evaluate(const PendingPasskeyEnrolment& record, base::UtcTime now, double uptime) {
    using Seconds = std::chrono::duration<double>;
    const Seconds age = now - record.created_at;
    const Seconds running{record.uptime_at_save ? uptime - *record.uptime_at_save : -1};
    // This is an estimate, because a restarted computer can have a higher uptime, too.
    const bool same_run = running >= Seconds(0);
    const bool clock_moved_back = age < -kClockTolerance;
    const bool in_time =
        same_run ? running < kConfirmationWindow : !clock_moved_back && age < kConfirmationWindow;
    return {.fresh = !record.ack_token.empty() && in_time,
            .clock_moved_back = clock_moved_back,
            .stale = same_run && running > kStaleAfter};
}

std::expected<std::optional<PendingPasskeyEnrolment>, std::string> load_pending_enrolment() {
    TRY(auto record, read_pending_enrolment_file(pending_enrolment_file(), Damaged::MoveAside));
    TRY(auto newer, read_pending_enrolment_file(temporary_file(), Damaged::Ignore));
    if (!newer || (record && newer->generation < record->generation)) return record;
    std::error_code failed;
    fs::rename(temporary_file(), pending_enrolment_file(), failed);
    if (failed) log("temp promotion failed (kept): {}", failed.message());
    return newer;
}

std::expected<void, std::string> save_pending_enrolment(PendingPasskeyEnrolment record) {
    record.generation = next_enrolment_generation();
    const auto stored = store(to_json(record));
    if (!stored) return fail(stored.error().message());
    return {};
}

std::expected<void, std::string> clear_pending_enrolment() {
    std::string left;
    for (const fs::path& file : {temporary_file(), pending_enrolment_file()}) {
        std::error_code failed;
        fs::remove(file, failed);
        if (failed) left = fmt::format("{}: {}", file.string(), failed.message());
    }
    if (!left.empty()) return fail(left);
    return {};
}

}  // namespace quillomar::app
