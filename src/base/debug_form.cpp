#include "base/debug_form.h"

#include <fmt/format.h>

#include <cmath>

#include "base/utf8.h"

namespace quillomar::base {
namespace {

/// Returns false for control characters, and for characters that are invisible or change how the surrounding
/// text is displayed.
bool is_printable(char32_t c) {
    if (c < 0x20 || (c >= 0x7F && c < 0xA0) || c == 0xAD) return false;
    if (c >= 0x200B && c <= 0x200F) return false;
    if (c >= 0x2028 && c <= 0x202E) return false;
    if (c >= 0x2060 && c <= 0x206F) return false;
    if (c >= 0xE000 && c <= 0xF8FF) return false;
    return c != 0xFEFF && !(c >= 0xFFF0 && c <= 0xFFFB) && (c & 0xFFFE) != 0xFFFE && c < 0xE0000;
}

std::string escaped(std::string_view text, bool inside_quotes) {
    std::string out;
    for (std::size_t at = 0; at < text.size();) {
        auto [value, length] = code_point_at(text, at);
        if (length == 0) {
            out += "\xEF\xBF\xBD";  // U+FFFD REPLACEMENT CHARACTER
            ++at;
            continue;
        }
        switch (value) {
            case '\t': out += "\\t"; break;
            case '\r': out += "\\r"; break;
            case '\n': out += "\\n"; break;
            case '\0': out += "\\0"; break;
            case '"':
            case '\\':
                if (inside_quotes) out += '\\';
                out += static_cast<char>(value);
                break;
            default:
                if (is_printable(value)) {
                    out += text.substr(at, length);
                } else {
                    out += fmt::format("\\u{{{:x}}}", static_cast<std::uint32_t>(value));
                }
        }
        at += length;
    }
    return out;
}

}  // namespace

std::string_view listed_name(std::string_view names, std::size_t index) {
    for (; index > 0; --index) names.remove_prefix(names.find(',') + 1);
    names = names.substr(0, names.find(','));
    names.remove_prefix(std::min(names.find_first_not_of(' '), names.size()));
    while (names.ends_with('_')) names.remove_suffix(1);
    return names;
}

std::string debug_text(std::string_view text) { return '"' + escaped(text, true) + '"'; }

std::string printable(std::string_view text) { return escaped(text, false); }

void DebugWriter::open(std::string_view bracket) {
    out_ += bracket;
    groups_.push_back({.empty = true, .spaced = bracket == "{"});
}

void DebugWriter::part() {
    Group& group = groups_.back();
    if (pretty_) {
        if (!group.empty) out_ += ',';
        new_line();
    } else if (!group.empty) {
        out_ += ", ";
    } else if (group.spaced) {
        out_ += ' ';
    }
    group.empty = false;
}

void DebugWriter::close(std::string_view bracket) {
    Group group = groups_.back();
    groups_.pop_back();
    if (!group.empty && pretty_) {
        out_ += ',';
        new_line();
    } else if (!group.empty && group.spaced) {
        out_ += ' ';
    }
    out_ += bracket;
}

void DebugWriter::new_line() {
    out_ += '\n';
    out_.append(4 * groups_.size(), ' ');
}

namespace debug_detail {

std::string number(double value) {
    if (std::isnan(value)) return "NaN";
    if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
    double magnitude = std::fabs(value);
    if (magnitude != 0 && (magnitude < 1e-5 || magnitude >= 1e16)) return fmt::format("{:e}", value);
    std::string text = fmt::format("{}", value);
    if (text.find('e') != std::string::npos) text = fmt::format("{:.0f}", value);
    return text.find('.') == std::string::npos ? text + ".0" : text;
}

std::string duration(std::chrono::nanoseconds value) {
    struct Unit {
        std::int64_t nanoseconds;
        std::string_view name;
    };
    static constexpr Unit kUnits[] = {{1'000'000'000, "s"}, {1'000'000, "ms"}, {1'000, "µs"}, {1, "ns"}};
    std::int64_t count = value.count();
    for (const Unit& unit : kUnits) {
        if (count < unit.nanoseconds && unit.nanoseconds > 1) continue;
        std::string text = std::to_string(count / unit.nanoseconds);
        if (std::int64_t rest = count % unit.nanoseconds; rest != 0) {
            std::string fraction = std::to_string(rest + unit.nanoseconds).substr(1);
            fraction.erase(fraction.find_last_not_of('0') + 1);
            text += "." + fraction;
        }
        return text + std::string(unit.name);
    }
    return "0ns";
}

}  // namespace debug_detail
}  // namespace quillomar::base
