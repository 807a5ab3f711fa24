#pragma once

#include <map>
#include <string>

#include "base/json_value.h"
#include "base/result.h"

namespace quillomar::testing {

/// Calls the client library with arguments in JSON, and returns answers in JSON.
class JsonCalls {
 public:
    /// Makes the call in a line such as `CALL {"argument": value}` or `NAME = CALL {...}`. Missing arguments
    /// are omitted or zero. Later calls can use "$NAME.field.field" for a part of the answer that was stored
    /// as NAME.
    std::expected<std::string, std::string> make(std::string_view line);

 private:
    std::expected<void, std::string> fill_in(base::JsonValue& value) const;

    std::map<std::string, base::JsonValue, std::less<>> answers_;
};

}  // namespace quillomar::testing
