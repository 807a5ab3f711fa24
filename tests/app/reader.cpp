/*
 * Picks out the texts that a reader can't read, going through each text by code points.
 * Convertibility to Big5 tells traditional from simplified characters, and a pattern finds English
 * phrases.
 */
#include "reader.h"

#include <iconv.h>

#include <algorithm>
#include <regex>

#include "base/utf8.h"

namespace quillomar::e2e {
namespace {

bool is_chinese(char32_t sign) { return sign >= 0x3400 && sign <= 0x9FFF; }

/// Returns true for characters in Big5, which is made for traditional Chinese and lacks simplified
/// characters.
bool is_traditional(std::string_view sign) {
    static const iconv_t big5 = ::iconv_open("BIG5", "UTF-8");
    std::string input(sign);
    // A character takes at most two bytes in Big5, so there is room for one.
    char output[4];
    char *from = input.data(), *to = output;
    std::size_t left = input.size(), room = sizeof output;
    // Zero means an exact conversion. A character that Big5 lacks gives -1 instead.
    return ::iconv(big5, &from, &left, &to, &room) == 0;
}

bool can_read(Reader reader, const std::string& text) {
    // The second word must be in lower case: "Sign in" matches, "Ada Lovelace" doesn't.
    static const std::regex kPhrase(R"(\b[A-Za-z]{2,} [a-z]{2,}\b)");
    if (reader == Reader::TraditionalChinese && std::regex_search(text, kPhrase)) return false;
    for (std::size_t at = 0; at < text.size();) {
        const auto [sign, length] = base::code_point_at(text, at);
        const bool traditional = reader == Reader::TraditionalChinese;
        if (is_chinese(sign) && !(traditional && is_traditional(text.substr(at, length)))) return false;
        at += length;
    }
    return true;
}

}  // namespace

std::vector<std::string> unreadable(const std::vector<std::string>& texts, Reader reader) {
    std::vector<std::string> found;
    std::ranges::copy_if(texts, std::back_inserter(found),
                         [&](const std::string& text) { return !can_read(reader, text); });
    return found;
}

}  // namespace quillomar::e2e
