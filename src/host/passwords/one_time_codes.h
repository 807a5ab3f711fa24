#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/json_record.h"
#include "base/result.h"

/// Codes that the host's user hands out, each good for one session within a short time.
namespace quillomar::host {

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
std::expected<OneTimeCodes, std::string> load_one_time_codes(const std::filesystem::path& path);
Outcome<std::string> save_one_time_codes(const std::filesystem::path& path, const OneTimeCodes& codes);

void remove_expired(OneTimeCodes& codes, std::uint64_t now_ms);
/// Removes the code that this secret is; false when it is none.
bool take_matching(OneTimeCodes& codes, ByteView secret);

}  // namespace quillomar::host
