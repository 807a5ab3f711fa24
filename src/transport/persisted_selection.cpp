#include "transport/persisted_selection.h"

#include <fmt/format.h>

#include "base/stored_file.h"
#include "base/strings.h"

namespace quillomar::transport {
namespace {

using namespace pop_selector_error;

constexpr std::string_view kRegionKey = "selected_pop=";
constexpr std::string_view kTimeKey = "selected_at=";
constexpr std::size_t kMaxFileLen = 1 << 16;

}  // namespace

std::expected<PersistedPopSelection, PopSelectorError> PersistedPopSelection::decode(std::string_view text) {
    std::optional<std::string> region;
    std::optional<std::uint64_t> at;
    while (!text.empty()) {
        const std::size_t end = text.find('\n');
        std::string_view line = text.substr(0, end);
        text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.starts_with(kRegionKey)) {
            region = line.substr(kRegionKey.size());
        } else if (line.starts_with(kTimeKey)) {
            at = base::parse_u64(line.substr(kTimeKey.size()));
            if (!at) return fail(BadPersistedState{});
        }
    }
    if (!region || !at) return fail(BadPersistedState{});
    return PersistedPopSelection{*std::move(region), *at};
}

std::string PersistedPopSelection::encode() const {
    return fmt::format("{}{}\n{}{}\n", kRegionKey, selected_pop, kTimeKey, selected_at);
}

std::expected<PersistedPopSelection, PopSelectorError> load_persisted_selection(
    const std::filesystem::path& path) {
    const auto text = base::read_text_file(path, kMaxFileLen);
    if (!text) return fail(Io{text.error()});
    return PersistedPopSelection::decode(*text);
}

Outcome<PopSelectorError> save_persisted_selection(const std::filesystem::path& path,
                                                   const PersistedPopSelection& selection) {
    if (const auto stored = base::store_file(path, bytes_of(selection.encode())); !stored) {
        return fail(Io{stored.error()});
    }
    return {};
}

}  // namespace quillomar::transport
