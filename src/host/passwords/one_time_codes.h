#pragma once

#include <cstdint>
#include <expected>
#include <filesystem>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "host/records.h"

/// Codes that the host's user hands out, each good for one session within a short time.
namespace quillomar::host {

using OneTimeCodes = std::vector<OneTimeEntryRecord>;

std::expected<std::filesystem::path, std::string> one_time_codes_path();
std::expected<OneTimeCodes, std::string> load_one_time_codes(const std::filesystem::path& path);
Outcome<std::string> save_one_time_codes(const std::filesystem::path& path, const OneTimeCodes& codes);

void remove_expired(OneTimeCodes& codes, std::uint64_t now_ms);
/// Removes the code that this secret is; false when it is none.
bool take_matching(OneTimeCodes& codes, ByteView secret);

}  // namespace quillomar::host
