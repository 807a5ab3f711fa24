#pragma once

#include <string>
#include <string_view>

/// Names for files that come from somebody else.
namespace quillomar::base {

/// What is left of a name without what could mislead its reader, without the characters named as forbidden,
/// and without dots and spaces around it; possibly nothing.
std::string plain_file_name(std::string_view name, std::string_view forbidden);

/// Returns the name followed by the suffix. Shortens the name if the result would be too long for a file
/// system.
std::string with_suffix(std::string_view name, std::string_view suffix);

std::string_view without_dots_around(std::string_view name);

/// Has the text behind it run the other way: with one before its "gnp.sh", a script reads as a picture.
bool turns_text(char32_t character);

/// Some platforms open a device under such a name, whatever stands behind its first dot.
bool is_device_name(std::string_view name);

}  // namespace quillomar::base
