#include "base/json_value.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <nlohmann/json.hpp>
#include <optional>

#include "base/debug_form.h"
#include "base/result.h"

namespace quillomar::base {
namespace {

constexpr std::size_t kMaxLevels = 127;

/// Passes the document to the parser and counts the processed bytes.
class CountingIterator {
 public:
    using iterator_category = std::forward_iterator_tag;
    using value_type = char;
    using difference_type = std::ptrdiff_t;
    using pointer = const char*;
    using reference = const char&;

    CountingIterator() = default;
    CountingIterator(const char* at, const char** reached) : at_(at), reached_(reached) {}

    reference operator*() const { return *at_; }
    CountingIterator& operator++() {
        *reached_ = ++at_;
        return *this;
    }
    CountingIterator operator++(int) {
        CountingIterator before = *this;
        ++*this;
        return before;
    }
    bool operator==(const CountingIterator& other) const { return at_ == other.at_; }

 private:
    const char* at_ = nullptr;
    const char** reached_ = nullptr;
};

/// Builds the value from the events of the SAX parser.
class Builder : public nlohmann::json_sax<nlohmann::json> {
 public:
    explicit Builder(std::string_view document) : document_(document), reached_(document.data()) {}

    std::expected<JsonValue, JsonFault> build() {
        const char* end = document_.data() + document_.size();
        nlohmann::json::sax_parse(CountingIterator(document_.data(), &reached_),
                                  CountingIterator(end, &reached_), this);
        if (fault_) return fail(*fault_);
        return std::move(*root_);
    }

    bool null() override { return add({}); }
    bool boolean(bool value) override { return add({value}); }
    bool number_integer(number_integer_t value) override { return add({std::int64_t{value}}); }
    bool number_unsigned(number_unsigned_t value) override { return add({std::uint64_t{value}}); }
    bool number_float(number_float_t, const string_t& text) override {
        return add({JsonValue::OtherNumber{text}});
    }
    bool string(string_t& value) override { return add({std::move(value)}); }
    bool binary(binary_t&) override { return false; }

    bool start_object(std::size_t) override { return open({JsonValue::Object()}); }
    bool key(string_t& key) override {
        std::get<JsonValue::Object>(open_.back().content).push_back({std::move(key), {}});
        return true;
    }
    bool end_object() override { return close(); }
    bool start_array(std::size_t) override { return open({JsonValue::List()}); }
    bool end_array() override { return close(); }

    bool parse_error(std::size_t position, const std::string&,
                     const nlohmann::json::exception& error) override {
        if (root_) return stop("trailing characters", position);
        // Removes the parser's quote of the last input, which may be a secret.
        std::string_view what = error.what();
        what = what.substr(0, what.find("; last read"));
        if (std::size_t place = what.find(": "); place != std::string_view::npos)
            what.remove_prefix(place + 2);
        return stop(printable(what), position);
    }

 private:
    bool stop(std::string what, std::size_t position) {
        fault_ = JsonFault{std::move(what), std::min(position, document_.size())};
        return false;
    }
    std::size_t position() const { return static_cast<std::size_t>(reached_ - document_.data()); }

    bool open(JsonValue container) {
        if (open_.size() == kMaxLevels) return stop("recursion limit exceeded", position());
        open_.push_back(std::move(container));
        return true;
    }
    bool close() {
        JsonValue container = std::move(open_.back());
        open_.pop_back();
        return add(std::move(container));
    }
    bool add(JsonValue value) {
        value.end = position();
        if (open_.empty()) {
            root_ = std::move(value);
        } else if (auto* list = std::get_if<JsonValue::List>(&open_.back().content)) {
            list->push_back(std::move(value));
        } else {
            std::get<JsonValue::Object>(open_.back().content).back().value = std::move(value);
        }
        return true;
    }

    std::string_view document_;
    const char* reached_;
    std::vector<JsonValue> open_;
    std::optional<JsonValue> root_;
    std::optional<JsonFault> fault_;
};

using LibraryValue = nlohmann::ordered_json;

struct ToLibrary {
    LibraryValue operator()(std::monostate) const { return nullptr; }
    LibraryValue operator()(const JsonValue::OtherNumber& number) const {
        return LibraryValue::parse(number.text);
    }
    LibraryValue operator()(const JsonValue::List& list) const {
        LibraryValue array = LibraryValue::array();
        for (const JsonValue& item : list) array.push_back(std::visit(*this, item.content));
        return array;
    }
    LibraryValue operator()(const JsonValue::Object& members) const {
        LibraryValue object = LibraryValue::object();
        for (const auto& [key, member] : members) object[key] = std::visit(*this, member.content);
        return object;
    }
    LibraryValue operator()(const auto& scalar) const { return scalar; }
};

}  // namespace

std::string JsonFault::in(std::string_view document) const {
    if (at == kNowhere) return what;
    std::string_view before = document.substr(0, at);
    auto line = 1 + std::count(before.begin(), before.end(), '\n');
    std::size_t column = before.size() - (before.rfind('\n') + 1);  // npos + 1 is 0 on the first line
    return fmt::format("{} at line {} column {}", what, line, column);
}

std::expected<JsonValue, JsonFault> parse_json(std::string_view document) {
    // The library treats a zero byte as the end of the input, and skips a byte order mark.
    if (document.starts_with("\xEF\xBB\xBF")) return fail(JsonFault{"expected value", 1});
    if (std::size_t zero = document.find('\0'); zero != std::string_view::npos) {
        return fail(JsonFault{"control character in the document", zero + 1});
    }
    return Builder(document).build();
}

std::string json_text(const JsonValue& value, int indent) {
    LibraryValue converted = std::visit(ToLibrary(), value.content);
    return converted.dump(indent, ' ', false, LibraryValue::error_handler_t::replace);
}

}  // namespace quillomar::base
