#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "platform/capture_error.h"

namespace quillomar::platform {

/// The text that people copy and paste on this computer. Any thread may call any operation, and none waits
/// for the program that the text comes from.
class Clipboard {
 public:
    virtual ~Clipboard() = default;
    /// Grows whenever somebody copies something, and with set_text().
    virtual std::int64_t change_count() = 0;
    /// None when there is nothing, or something else than text.
    virtual std::optional<std::string> text() = 0;
    /// The text stays until somebody copies something else, also when this object goes before. False when the
    /// system refuses it.
    virtual bool set_text(std::string text) = 0;
};

std::expected<std::unique_ptr<Clipboard>, CaptureError> open_clipboard();

}  // namespace quillomar::platform
