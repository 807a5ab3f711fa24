#include "json_calls.h"

#include "base/strings.h"
#include "client_library.h"

namespace quillomar::testing {
namespace {

using base::JsonValue;
using Made = std::expected<std::string, std::string>;

/// Returns the argument names in `Answer(Type first, Type second)`.
std::vector<std::string> argument_names(std::string_view signature) {
    std::vector<std::string> names;
    std::string name;
    for (const char c : signature.substr(signature.find('(') + 1)) {
        if (c == ',' || c == ')') {
            if (!name.empty()) names.push_back(std::exchange(name, ""));
        } else if (c == ' ') {
            name.clear();
        } else {
            name += c;
        }
    }
    return names;
}

JsonValue* member(JsonValue& value, std::string_view key) {
    auto* const object = std::get_if<JsonValue::Object>(&value.content);
    if (!object) return nullptr;
    const auto found = std::ranges::find(*object, key, &JsonValue::Member::key);
    return found == object->end() ? nullptr : &found->value;
}

/// Replaces the members of `value` that `given` contains.
void overlay(JsonValue& value, const JsonValue& given) {
    const auto* const object = std::get_if<JsonValue::Object>(&given.content);
    if (!object || !std::holds_alternative<JsonValue::Object>(value.content)) {
        value = given;
        return;
    }
    for (const auto& [key, member_value] : *object) {
        if (JsonValue* const old = member(value, key)) {
            overlay(*old, member_value);
        } else {
            std::get<JsonValue::Object>(value.content).push_back({key, member_value});
        }
    }
}

template <typename T>
std::expected<void, std::string> read_with_defaults(T& value, const JsonValue& given) {
    JsonValue whole = base::parse_json(base::write_json(value)).value();
    overlay(whole, given);
    TRY(value, base::read_json<T>(base::json_text(whole)));
    return {};
}

template <typename Call>
Made make_call(JsonValue arguments) {
    const std::vector<std::string> names = argument_names(Call::kSignature);
    for (const auto& [key, value] : std::get<JsonValue::Object>(arguments.content)) {
        if (std::ranges::find(names, key) == names.end())
            return fail(std::string(Call::kName) + " has no argument " + key);
    }
    typename Call::Arguments values;
    std::expected<void, std::string> read;
    std::size_t i = 0;
    const auto read_one = [&](auto& value) {
        const std::string& name = names[i++];
        const JsonValue* const given = member(arguments, name);
        if (!given || !read) return;
        read = read_with_defaults(value, *given);
        if (!read) read = fail(name + ": " + read.error());
    };
    std::apply([&](auto&... value) { (read_one(value), ...); }, values);
    if (!read) return fail(read.error());
    const auto answer = std::apply(
        [](auto&... value) { return ClientLibrary::loaded().ask<Call>(std::move(value)...); }, values);
    if (!answer) return fail(answer.error());
    if constexpr (std::is_void_v<typename Call::Answer>) {
        return "null";
    } else {
        return base::write_json(*answer);
    }
}

struct NamedCall {
    std::string_view name;
    Made (*make)(JsonValue arguments);
};
constexpr NamedCall kCalls[] = {
#define QUILLOMAR_CALL(number, mode, name, ...) {#name, make_call<bridge::call::name>},
    QUILLOMAR_CALLS(QUILLOMAR_CALL)
#undef QUILLOMAR_CALL
};

}  // namespace

std::expected<void, std::string> JsonCalls::fill_in(JsonValue& value) const {
    if (auto* const list = std::get_if<JsonValue::List>(&value.content)) {
        for (JsonValue& item : *list) TRY_DO(fill_in(item));
    } else if (auto* const object = std::get_if<JsonValue::Object>(&value.content)) {
        for (auto& [key, member_value] : *object) TRY_DO(fill_in(member_value));
    } else if (const auto* const text = std::get_if<std::string>(&value.content);
               text && text->starts_with('$')) {
        std::string_view rest = std::string_view(*text).substr(1);
        const auto answer = answers_.find(rest.substr(0, rest.find('.')));
        JsonValue found = answer == answers_.end() ? JsonValue() : answer->second;
        while (rest.find('.') != std::string_view::npos) {
            rest.remove_prefix(rest.find('.') + 1);
            JsonValue* const next = member(found, rest.substr(0, rest.find('.')));
            if (!next) return fail("there is no " + *text);
            found = JsonValue(*next);
        }
        value = std::move(found);
    }
    return {};
}

Made JsonCalls::make(std::string_view line) {
    std::string_view name;
    if (const std::size_t equals = line.find('='); equals < line.find('{')) {
        name = base::trim(line.substr(0, equals));
        line.remove_prefix(equals + 1);
    }
    line = base::trim(line);
    const std::string_view call_name = base::trim(line.substr(0, line.find_first_of(" {")));
    const auto* const call = std::ranges::find(kCalls, call_name, &NamedCall::name);
    if (call == std::end(kCalls)) return fail("there is no call " + std::string(call_name));

    const std::string_view json = base::trim(line.substr(call_name.size()));
    auto arguments = base::parse_json(json.empty() ? "{}" : json);
    if (!arguments) return fail(arguments.error().in(json));
    if (!std::holds_alternative<JsonValue::Object>(arguments->content))
        return fail("the arguments are no object");
    TRY_DO(fill_in(*arguments));
    TRY(std::string answer, call->make(*std::move(arguments)));
    if (!name.empty()) answers_.insert_or_assign(std::string(name), base::parse_json(answer).value());
    return answer;
}

}  // namespace quillomar::testing
