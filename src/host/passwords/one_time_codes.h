#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/io_error.h"
#include "base/json_record.h"
#include "base/result.h"

/// Codes that the host's user gives to guests. Each is valid for one session within a short time.
namespace quillomar::host {

constexpr std::uint64_t kMaxCodeLifetimeSecs = 3600;

struct OneTimeEntryRecord {
    std::string phc;
    std::uint64_t expires_at_ms;
    JSON_RECORD(OneTimeEntryRecord, phc, expires_at_ms)
};

/// `one_time_codes.json`
struct OneTimeStoreFile {
    std::uint32_t version;
    std::vector<OneTimeEntryRecord> codes;
    JSON_RECORD(OneTimeStoreFile, version, codes)
};

using OneTimeCodes = std::vector<OneTimeEntryRecord>;

std::expected<std::filesystem::path, std::string> one_time_codes_path();
/// Returns no codes if the file doesn't exist, and the error InvalidData if it is damaged.
std::expected<OneTimeCodes, base::IoError> load_one_time_codes(const std::filesystem::path& path);
Outcome<std::string> save_one_time_codes(const std::filesystem::path& path, const OneTimeCodes& codes);

/// Removes expired codes, and codes that expire too late because the clock was ahead when they were issued.
void remove_expired(OneTimeCodes& codes, std::uint64_t now_ms);
/// Removes the code that matches the secret. Returns false if there is none.
bool take_matching(OneTimeCodes& codes, ByteView secret);

}  // namespace quillomar::host
