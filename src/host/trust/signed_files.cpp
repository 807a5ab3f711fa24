/*
 * Writes documents to disk and falls back to a map in memory, keyed by path, when writing fails.
 * Reads look in the map first, because an entry there is newer than the file. A later successful
 * write of the same path removes the entry; nothing retries in between, and entries are lost when
 * the process ends.
 */
#include "host/trust/signed_files.h"

#include <fmt/format.h>

#include <map>
#include <optional>

#include "base/guarded.h"
#include "base/make_leaked.h"
#include "base/stored_file.h"
#include "host/service/state_files.h"

namespace quillomar::host {
namespace {

using UnwrittenFiles = std::map<std::filesystem::path, std::string>;

base::Guarded<UnwrittenFiles>& unwritten() {
    static auto& files = base::make_leaked<base::Guarded<UnwrittenFiles>>();
    return files;
}

}  // namespace

void store_signed_file(const std::filesystem::path& path, const std::string& text, mode_t mode) {
    const auto written = base::store_file(path, bytes_of(text), mode);
    // Without this, reads would keep returning the older text from memory.
    if (written) return unwritten().change([&](UnwrittenFiles& files) { files.erase(path); });
    const bool is_new =
        unwritten().change([&](UnwrittenFiles& files) { return files.insert_or_assign(path, text).second; });
    // `second` is false if an entry was replaced, so repeated failures for a path are logged once
    // until a write succeeds.
    if (!is_new) return;
    fmt::print(stderr, "[trust] {} can't be written: {}; until it can, its content is kept in memory\n",
               path.string(), written.error().message());
}

std::expected<std::string, base::IoError> read_signed_file(const std::filesystem::path& path) {
    auto kept = unwritten().read([&](const UnwrittenFiles& files) {
        const auto found = files.find(path);
        return found == files.end() ? std::nullopt : std::optional(found->second);
    });
    if (kept) return *std::move(kept);
    return base::read_text_file(path, kMaxStateFileLen);
}

void remove_signed_file(const std::filesystem::path& path) {
    // Both copies must go; a remaining entry would make the removed document readable again.
    unwritten().change([&](UnwrittenFiles& files) { files.erase(path); });
    std::error_code ignored;
    std::filesystem::remove(path, ignored);
}

}  // namespace quillomar::host
