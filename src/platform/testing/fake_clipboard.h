#pragma once

#include "platform/clipboard.h"

namespace quillomar::testing {

/// A clipboard that only one test uses.
class FakeClipboard : public platform::Clipboard {
 public:
    /// Simulates that another program copies text. Pass std::nullopt for other content.
    void copy(std::optional<std::string> text) {
        text_ = std::move(text);
        ++changes_;
    }
    bool refuses = false;

    std::int64_t change_count() override { return changes_; }
    std::optional<std::string> text() override { return text_; }
    bool set_text(std::string text) override {
        if (!refuses) copy(std::move(text));
        return !refuses;
    }

 private:
    std::int64_t changes_ = 0;
    std::optional<std::string> text_;
};

}  // namespace quillomar::testing
