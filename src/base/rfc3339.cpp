#include "base/rfc3339.h"

#include <fmt/format.h>

namespace quillomar::base {
namespace {

using namespace std::chrono;

bool is_digit(char c) { return c >= '0' && c <= '9'; }

/// Reads the parts of a string in order. If one of them is invalid, ok() remains false.
class Parts {
 public:
    explicit Parts(std::string_view text) : text_(text) {}

    int number(std::size_t digits) {
        int value = 0;
        for (std::size_t i = 0; i < digits; ++i) value = value * 10 + digit();
        return value;
    }
    /// Reads one of the characters in `choice`.
    char mark(std::string_view choice) {
        if (text_.empty() || choice.find(text_.front()) == std::string_view::npos) ok_ = false;
        return take();
    }
    microseconds fraction() {
        if (!text_.starts_with('.')) return 0us;
        take();
        int value = digit();
        int digits = 1;
        for (; !text_.empty() && is_digit(text_.front()); ++digits) {
            int next = digit();
            if (digits < 6) value = value * 10 + next;
        }
        for (; digits < 6; ++digits) value *= 10;
        return microseconds(value);
    }
    bool finished() const { return ok_ && text_.empty(); }

 private:
    int digit() {
        char c = take();
        if (!is_digit(c)) ok_ = false;
        return c - '0';
    }
    char take() {
        if (!ok_ || text_.empty()) {
            ok_ = false;
            return '0';
        }
        char c = text_.front();
        text_.remove_prefix(1);
        return c;
    }

    std::string_view text_;
    bool ok_ = true;
};

}  // namespace

UtcTime utc_now() { return floor<UtcTime::duration>(system_clock::now()); }

std::string to_rfc3339(UtcTime time) {
    auto day = floor<days>(time);
    year_month_day date(day);
    hh_mm_ss clock(time - day);
    std::string text = fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}", static_cast<int>(date.year()),
                                   static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()),
                                   clock.hours().count(), clock.minutes().count(), clock.seconds().count());
    if (auto fraction = clock.subseconds().count(); fraction % 1000 != 0) {
        text += fmt::format(".{:06}", fraction);
    } else if (fraction != 0) {
        text += fmt::format(".{:03}", fraction / 1000);
    }
    return text + "+00:00";
}

std::optional<UtcTime> parse_rfc3339(std::string_view text) {
    Parts parts(text);
    int y = parts.number(4);
    parts.mark("-");
    int m = parts.number(2);
    parts.mark("-");
    int d = parts.number(2);
    parts.mark("Tt ");
    int hour = parts.number(2);
    parts.mark(":");
    int minute = parts.number(2);
    parts.mark(":");
    int second = parts.number(2);
    microseconds fraction = parts.fraction();
    char sign = parts.mark("Zz+-");
    minutes offset{0};
    if (sign == '+' || sign == '-') {
        int offset_hours = parts.number(2);
        parts.mark(":");
        int offset_minutes = parts.number(2);
        if (offset_hours > 23 || offset_minutes > 59) return std::nullopt;
        offset = hours(offset_hours) + minutes(offset_minutes);
        if (sign == '-') offset = -offset;
    }
    year_month_day date(year{y}, month(static_cast<unsigned>(m)), day(static_cast<unsigned>(d)));
    bool leap_second = second == 60;  // treated as the first moment of the next minute
    if (!parts.finished() || !date.ok() || hour > 23 || minute > 59 || (second > 59 && !leap_second)) {
        return std::nullopt;
    }
    return sys_days(date) + hours(hour) + minutes(minute) + seconds(second) + fraction - offset;
}

}  // namespace quillomar::base
