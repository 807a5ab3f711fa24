#pragma once

#include <string>
#include <vector>

namespace quillomar::e2e {

/// Somebody who reads one language alone.
enum class Reader { English, TraditionalChinese };

/// Those of the texts that hold something they can't read: in English a Chinese sign; in traditional Chinese
/// one that only the simplified script has, or an English phrase. Names, such as "Ada Lovelace", are for
/// all.
std::vector<std::string> unreadable(const std::vector<std::string>& texts, Reader reader);

}  // namespace quillomar::e2e
