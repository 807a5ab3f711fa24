#include "app/core/common/open_external_url.h"

#include <gtest/gtest.h>

#include "app/core/testing/browser.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

TEST(OpenExternalUrl, ReturnsWhetherABrowserOpenedIt) {
    Browser browser;
    EXPECT_TRUE(result(open_external_url("https://example.com/?a=b&c='d'")));
    EXPECT_EQ(browser.opened(), std::vector<std::string>{"https://example.com/?a=b&c='d'"});

    browser.refuse();
    EXPECT_FALSE(result(open_external_url("https://example.com")));
    browser.uninstall();
    EXPECT_FALSE(result(open_external_url("https://example.com")));
}

}  // namespace
}  // namespace quillomar::app::testing
