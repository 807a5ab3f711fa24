#include "host/passwords/host_auth.h"

#include <gtest/gtest.h>

#include "host/passwords/one_time_codes.h"

namespace quillomar::host {
namespace {

using base::read_json;

const HostAuthConfig kOneTime{1, HostAuthMode::OneTime, std::nullopt};

TEST(HostAuthFile, CanBeAnObjectOrAnArray) {
    for (std::string_view text : {
             R"({"version":1,"mode":"one_time"})",
             R"( {"later":{"version":[2,{}]},"password_phc":null,"mode":"one_time","version":1} )",
             R"([1,"one_time",null])",
         }) {
        EXPECT_EQ(read_json<HostAuthConfig>(text), kOneTime) << text;
    }
}

TEST(HostAuthFile, ErrorsContainReasonAndPosition) {
    struct Case {
        std::string_view text;
        std::string_view error;
    };
    const Case cases[] = {
        {R"({"mode":"one_time"})", "missing field `version` at line 1 column 19"},
        {R"({"version":1,"mode":"one_time","version":1})", "duplicate field `version` at line 1 column 43"},
        {"{\"version\":1,\n\"mode\":\"One_Time\"}",
         "unknown variant `One_Time`, expected one of `permanent_password`, `one_time`, `account_trust` at "
         "line 2 column 17"},
        {R"({"version":1,"mode":null})", "invalid type: null, expected a string at line 1 column 24"},
        {R"({"version":"1"})", "invalid type: string, expected u32 at line 1 column 14"},
        {R"([1])", "invalid length 1, expected struct HostAuthConfig with 3 elements at line 1 column 3"},
        {R"([1,"one_time",null,1])",
         "invalid length 4, expected struct HostAuthConfig with 3 elements at line 1 column 21"},
        {R"("x")", "invalid type: string, expected struct HostAuthConfig at line 1 column 3"},
        {R"({"version":1,"mode":"one_time"} {})", "trailing characters at line 1 column 33"},
    };
    for (const Case& c : cases) EXPECT_EQ(read_json<HostAuthConfig>(c.text).error(), c.error) << c.text;

    for (std::string_view version : {"4294967296", "-1", "1.0", "1e0", "18446744073709551616", "true"}) {
        std::string text = R"({"version":)" + std::string(version) + R"(,"mode":"one_time"})";
        auto read = read_json<HostAuthConfig>(text);
        ASSERT_FALSE(read) << version;
        EXPECT_NE(read.error().find(", expected u32 at line 1"), std::string::npos) << read.error();
    }
}

TEST(HostAuthFile, IsWrittenWithAFixedFieldOrder) {
    EXPECT_EQ(base::write_json(kOneTime), R"({"version":1,"mode":"one_time"})");
    OneTimeStoreFile store{1, {{"$argon2id$\n", 5}}};
    std::string text = base::write_json(store, 2);
    EXPECT_EQ(text, R"({
  "version": 1,
  "codes": [
    {
      "phc": "$argon2id$\n",
      "expires_at_ms": 5
    }
  ]
})");
    EXPECT_EQ(read_json<OneTimeStoreFile>(text), store);
}

}  // namespace
}  // namespace quillomar::host
