#include "host/passwords/one_time_codes.h"

#include <algorithm>

#include "base/files.h"
#include "host/passwords/password_hash.h"
#include "host/service/state_files.h"

namespace quillomar::host {
namespace {

constexpr platform::Text kNotRead{"Cannot read {}: {}", "读取 {} 失败: {}", "無法讀取 {}: {}"};
constexpr platform::Text kBroken{"The one-time codes are damaged: {}", "one_time_codes 解析失败: {}",
                                 "一次性密碼檔已損毀: {}"};

}  // namespace

std::expected<std::filesystem::path, std::string> one_time_codes_path() {
    return state_path("QUILLOMAR_HOST_OTC_PATH", "one_time_codes.json");
}

std::expected<OneTimeCodes, base::IoError> load_one_time_codes(const std::filesystem::path& path) {
    const auto text = base::read_text_file(path, kMaxStateFileLen);
    if (!text) {
        const base::IoErrorKind kind = text.error().kind();
        if (kind == base::IoErrorKind::NotFound) return OneTimeCodes();
        return fail(
            base::IoError::custom(kind, platform::localize(kNotRead, path.string(), text.error().message())));
    }
    auto store = base::read_json<OneTimeStoreFile>(*text);
    if (!store) {
        return fail(base::IoError::custom(base::IoErrorKind::InvalidData,
                                          platform::localize(kBroken, base::printable(store.error()))));
    }
    return std::move(store->codes);
}

Outcome<std::string> save_one_time_codes(const std::filesystem::path& path, const OneTimeCodes& codes) {
    return write_private_file_atomic(path, bytes_of(base::write_json(OneTimeStoreFile{1, codes})));
}

void remove_expired(OneTimeCodes& codes, std::uint64_t now_ms) {
    // Accepts twice the maximum lifetime, because the clock may have been corrected by a few minutes since
    // then.
    constexpr std::uint64_t kLatestMs = 2 * kMaxCodeLifetimeSecs * 1000;
    std::erase_if(codes, [&](const OneTimeEntryRecord& code) {
        return now_ms >= code.expires_at_ms || code.expires_at_ms - now_ms > kLatestMs;
    });
}

bool take_matching(OneTimeCodes& codes, ByteView secret) {
    auto match = std::find_if(codes.begin(), codes.end(), [&](const OneTimeEntryRecord& code) {
        return verify_phc_string(secret, code.phc);
    });
    if (match == codes.end()) return false;
    codes.erase(match);
    return true;
}

}  // namespace quillomar::host
