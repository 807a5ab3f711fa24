#pragma once

#include <string>
#include <string_view>

/// Functions for file names from untrusted sources.
namespace quillomar::base {

/// Removes misleading characters, all characters in `forbidden`, and surrounding dots and spaces from a name.
/// The result may be empty.
std::string plain_file_name(std::string_view name, std::string_view forbidden);

/// Returns the name followed by the suffix. Shortens the name if the result would be too long for a file
/// system.
std::string with_suffix(std::string_view name, std::string_view suffix);

std::string_view without_dots_around(std::string_view name);

/// Returns true for characters that reverse the text after them. With one of them before "gnp.sh", a script
/// looks like an image file.
bool is_bidi_control(char32_t character);

/// Returns true if some platforms treat the name as a device, regardless of its extension.
bool is_device_name(std::string_view name);

}  // namespace quillomar::base
