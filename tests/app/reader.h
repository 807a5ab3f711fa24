#pragma once

#include <string>
#include <vector>

namespace quillomar::e2e {

/// The only language that a user can read.
enum class Reader { English, TraditionalChinese };

/// Returns the texts that contain something the reader can't read. That is a Chinese character for an English
/// reader, and a simplified character or an English phrase for a reader of traditional Chinese. Everyone can
/// read names such as "Ada Lovelace".
std::vector<std::string> unreadable(const std::vector<std::string>& texts, Reader reader);

}  // namespace quillomar::e2e
