#pragma once

#include <map>
#include <string>

#include "base/json_value.h"
#include "base/result.h"

namespace quillomar::testing {

/// Makes calls of the client library whose arguments and answers are written in JSON.
class JsonCalls {
 public:
    /// `CALL {"argument": value}` or `NAME = CALL {...}`. What isn't given is left out or zero. A later call
    /// may take "$NAME.field.field" from the answer that was given that name.
    std::expected<std::string, std::string> make(std::string_view line);

 private:
    std::expected<void, std::string> fill_in(base::JsonValue& value) const;

    std::map<std::string, base::JsonValue, std::less<>> answers_;
};

}  // namespace quillomar::testing
