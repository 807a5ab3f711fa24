#pragma once

#include <utility>

#include "platform/clipboard.h"

namespace quillomar::testing {

/// A clipboard that only one test uses.
class FakeClipboard : public platform::Clipboard {
 public:
    /// Simulates that another program copies text. Pass std::nullopt for other content.
    void copy(std::optional<std::string> text, bool is_secret = false) {
        text_ = std::move(text);
        is_secret_ = is_secret;
        ++changes_;
    }
    bool refuses = false;
    std::optional<std::string> copied_next;  ///< text that another program copies right after set_text()

    std::int64_t change_count() override { return changes_; }
    std::optional<std::string> text() override { return text_; }
    bool set_text(std::string text) override {
        if (!refuses) copy(std::move(text));
        if (copied_next) copy(std::exchange(copied_next, std::nullopt));
        return !refuses;
    }
    bool set_secret(std::string text) override {
        if (!refuses) copy(std::move(text), true);
        return !refuses;
    }
    bool has_secret() override { return is_secret_; }

 private:
    std::int64_t changes_ = 0;
    std::optional<std::string> text_;
    bool is_secret_ = false;
};

}  // namespace quillomar::testing
