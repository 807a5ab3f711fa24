#pragma once

#include "app/core/common/system_clipboard.h"
#include "platform/testing/fake_clipboard.h"

namespace quillomar::app::testing {

/// Replaces the system clipboard of the app during a test.
class TestClipboard : public quillomar::testing::FakeClipboard {
 public:
    TestClipboard() { set_system_clipboard(this); }
    TestClipboard(const TestClipboard&) = delete;
    TestClipboard& operator=(const TestClipboard&) = delete;
    ~TestClipboard() override { set_system_clipboard(nullptr); }
};

}  // namespace quillomar::app::testing
