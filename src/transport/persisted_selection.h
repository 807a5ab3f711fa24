#pragma once

#include <filesystem>

#include "base/result.h"
#include "transport/pop_selector.h"

namespace quillomar::transport {

/// The relay of the last run, stored in a small file with two lines.
struct PersistedPopSelection {
    std::string selected_pop;
    std::uint64_t selected_at = 0;  ///< seconds since the Unix epoch
    DEBUG_FIELDS(PersistedPopSelection, selected_pop, selected_at)

    static std::expected<PersistedPopSelection, PopSelectorError> decode(std::string_view text);
    std::string encode() const;
};

std::expected<PersistedPopSelection, PopSelectorError> load_persisted_selection(
    const std::filesystem::path& path);
Outcome<PopSelectorError> save_persisted_selection(const std::filesystem::path& path,
                                                   const PersistedPopSelection& selection);

}  // namespace quillomar::transport
