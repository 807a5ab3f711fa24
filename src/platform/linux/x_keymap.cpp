#include "platform/linux/x_keymap.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace quillomar::platform {
namespace {

/// Returns the modifiers that select a level of a key.
std::optional<unsigned> modifiers_for(const XkbKeyTypeRec& type, int level) {
    if (level == 0) return 0;
    for (const XkbKTMapEntryRec& entry : std::span(type.map, type.map_count)) {
        if (entry.active && entry.level == level) return entry.mods.mask;
    }
    return std::nullopt;
}

/// Returns true if the key was assigned to a character by an earlier process that crashed before it restored
/// the key.
bool is_left_over(KeySym lower, KeySym upper) {
    return lower == upper && ((lower >= 0xA0 && lower <= 0xFF) || lower > 0x01000000);
}

}  // namespace

std::optional<XKeymap> XKeymap::read(const XConnection& connection) {
    XkbDescPtr keys = XkbGetMap(connection.get(), XkbAllClientInfoMask, XkbUseCoreKbd);
    if (!keys) return std::nullopt;
    XKeymap keymap(keys);
    if (XkbGetNames(connection.get(), XkbKeyNamesMask, keys) != 0 || !keys->names->keys) return std::nullopt;
    return keymap;
}

std::optional<KeyCode> XKeymap::key_named(std::string_view name) const {
    for (int key = keys_->min_key_code; key <= keys_->max_key_code; ++key) {
        const char* key_name = keys_->names->keys[key].name;
        if (name == std::string_view(key_name, strnlen(key_name, XkbKeyNameLength)))
            return static_cast<KeyCode>(key);
    }
    return std::nullopt;
}

std::optional<XKeystroke> XKeymap::keystroke_for(KeySym symbol, unsigned layout) const {
    std::optional<XKeystroke> best;
    int best_level = 0;
    for (int key = keys_->min_key_code; key <= keys_->max_key_code; ++key) {
        const int layouts = XkbKeyNumGroups(keys_, key);
        if (layouts == 0) continue;
        const int group = static_cast<int>(layout) % layouts;
        const XkbKeyTypeRec& type = *XkbKeyKeyType(keys_, key, group);
        for (int level = 0; level < type.num_levels && (!best || level < best_level); ++level) {
            if (XkbKeySymEntry(keys_, key, level, group) != symbol) continue;
            const auto modifiers = modifiers_for(type, level);
            if (!modifiers) continue;
            best = XKeystroke{.key = static_cast<KeyCode>(key), .modifiers = *modifiers};
            best_level = level;
        }
    }
    return best;
}

std::span<const KeySym> XKeymap::symbols_of(int key) const {
    return {XkbKeySymsPtr(keys_, key), static_cast<std::size_t>(XkbKeyNumSyms(keys_, key))};
}

bool XKeymap::has_symbol(KeyCode key, KeySym symbol) const {
    return std::ranges::find(symbols_of(key), symbol) != symbols_of(key).end();
}

std::vector<KeyCode> XKeymap::spare_keys() const {
    std::vector<KeyCode> spare;
    for (int key = keys_->min_key_code + 1; key <= keys_->max_key_code; ++key) {
        const auto symbols = symbols_of(key);
        const bool unused = std::ranges::all_of(symbols, [](KeySym symbol) { return symbol == NoSymbol; });
        if (unused || (symbols.size() == 2 && is_left_over(symbols[0], symbols[1]))) {
            spare.push_back(static_cast<KeyCode>(key));
        }
    }
    return spare;
}

}  // namespace quillomar::platform
