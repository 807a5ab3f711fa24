#include "app/core/home/token_expiry.h"

#include <gtest/gtest.h>

#include "base/base64.h"

namespace quillomar::app::testing {
namespace {

TEST(TokenExpiry, IsNearWithinThirtySeconds) {
    const base::UtcTime now{std::chrono::seconds(1'800'000'000)};
    const std::pair<const char*, bool> cases[] = {
        {R"({"exp":1800000020})", true},   {R"({"exp":1800000030})", true},
        {R"({"exp":1800000030.9})", true}, {R"({"exp":1800000031})", false},
        {R"({"exp":1799999000})", true},   {R"({"exp":"1800000020"})", false},
        {R"({"sub":"ada"})", false},       {"no JSON", false},
    };
    for (const auto& [payload, near] : cases) {
        for (const auto form : {base::Base64::Url, base::Base64::UrlUnpadded}) {
            const std::string part = base::to_base64(bytes_of(payload), form);
            EXPECT_EQ(is_token_near_expiry("head." + part + ".signature", now), near) << payload;
            EXPECT_EQ(is_token_near_expiry("head." + part, now), near) << payload;
            EXPECT_FALSE(is_token_near_expiry(part, now));
        }
    }
    EXPECT_FALSE(is_token_near_expiry("", now));
    EXPECT_FALSE(is_token_near_expiry("a.!.b", now));
}

}  // namespace
}  // namespace quillomar::app::testing
