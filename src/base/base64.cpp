/*
 * Converts between bytes and Base64 text. Both directions shift their input into `bits` and count
 * in `held` how many of the lowest bits are still to be written, 8 in and 6 out or the reverse.
 * The decoder is strict, so that each byte sequence has one accepted text per form.
 */
#include "base/base64.h"

#include <fmt/format.h>

#include <array>

#include "base/result.h"

namespace quillomar::base {
namespace {

constexpr std::string_view kStandard = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view kUrl = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

std::string_view alphabet_of(Base64 form) {
    return form == Base64::Url || form == Base64::UrlUnpadded ? kUrl : kStandard;
}

bool is_padded(Base64 form) { return form == Base64::Standard || form == Base64::Url; }

}  // namespace

std::string to_base64(ByteView bytes, Base64 form) {
    std::string_view alphabet = alphabet_of(form);
    std::string text;
    text.reserve((bytes.size() + 2) / 3 * 4);
    std::uint32_t bits = 0;
    int held = 0;
    for (std::uint8_t byte : bytes) {
        bits = bits << 8 | byte;
        for (held += 8; held >= 6; held -= 6) text += alphabet[bits >> (held - 6) & 63];
    }
    // Fills the last symbol with zero bits: 'f' is 01100110, which gives 25 ('Z') and then 10
    // 0000, or 32 ('g').
    if (held > 0) text += alphabet[bits << (6 - held) & 63];
    if (is_padded(form)) text.append((4 - text.size() % 4) % 4, '=');
    return text;
}

std::expected<Bytes, std::string> from_base64(std::string_view text, Base64 form) {
    if (is_padded(form)) {
        if (text.size() % 4 != 0) return fail(fmt::format("invalid length {}", text.size()));
        // A third "=" stays and fails below as an invalid symbol.
        for (int i = 0; i < 2 && text.ends_with('='); ++i) text.remove_suffix(1);
    }
    // A single symbol after the last group of four has 6 bits, too few for a byte.
    if (text.size() % 4 == 1) return fail(fmt::format("invalid length {}", text.size()));

    std::string_view alphabet = alphabet_of(form);
    Bytes bytes;
    bytes.reserve(text.size() * 3 / 4);
    std::uint32_t bits = 0;
    int held = 0;
    for (std::size_t i = 0; i < text.size(); ++i) {
        std::size_t value = alphabet.find(text[i]);
        if (value == std::string_view::npos) return fail(fmt::format("invalid symbol at offset {}", i));
        bits = bits << 6 | static_cast<std::uint32_t>(value);
        held += 6;
        if (held < 8) continue;
        held -= 8;
        bytes.push_back(static_cast<std::uint8_t>(bits >> held));
    }
    // In the canonical encoding, unused bits are zero.
    bool leftover = (bits & ((1u << held) - 1)) != 0;
    // "Zh==" fails here, as 'h' is 33, or 10 0001, and its last four bits belong to no byte.
    if (leftover) return fail(fmt::format("invalid last symbol at offset {}", text.size() - 1));
    return bytes;
}

}  // namespace quillomar::base
