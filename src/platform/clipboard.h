#pragma once

#include <cstdint>
#include <expected>
#include <memory>
#include <optional>
#include <string>

#include "platform/capture_error.h"

namespace quillomar::platform {

/// The text in this computer's clipboard. Thread-safe. Doesn't block, even if the program that owns the text
/// doesn't respond.
class Clipboard {
 public:
    virtual ~Clipboard() = default;
    /// Returns a number that increases each time a program copies something, and with each set_text(). It
    /// doesn't increase if the desktop only keeps the text of a program that has ended.
    virtual std::int64_t change_count() = 0;
    /// Returns std::nullopt if the clipboard is empty or contains no text. Truncates texts to 16 MB. No
    /// caller accepts texts of this length, so none mistakes them for complete ones.
    virtual std::optional<std::string> text() = 0;
    /// Copies the text to the clipboard. It remains there until it is replaced, even after this object has
    /// been destroyed. Returns false if the system refuses it.
    virtual bool set_text(std::string text) = 0;
    /// Like set_text(), but adds the format kSecretFormat, and asks clipboard managers not to keep the text
    /// in their history.
    virtual bool set_secret(std::string text) = 0;
    /// Returns true if the text has the format kSecretFormat, even if an earlier process has copied it.
    virtual bool has_secret() = 0;
};

/// Marks secrets of the app, such as recovery codes, on the clipboard.
inline constexpr const char* kSecretFormat = "application/x-quillomar-secret";

std::expected<std::unique_ptr<Clipboard>, CaptureError> open_clipboard();

}  // namespace quillomar::platform
