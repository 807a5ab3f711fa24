#include "base/json_record.h"

#include <gtest/gtest.h>

namespace quillomar::base {
namespace {

enum class Status { Pending, Active };
constexpr auto json_texts(Status) {
    return std::to_array<JsonText<Status>>({
        {"PENDING", Status::Pending},
        {"ACTIVE", Status::Active},
        {"APPROVED", Status::Active},
    });
}

struct Device {
    std::string id;
    std::optional<std::string> owner_user_id;
    std::optional<std::int32_t> depth;
    bool can_connect = false;
    std::vector<std::string> tags = {"new"};
    Status status = Status::Pending;
    JSON_RECORD(Device, also(id, "deviceId", "device_id"), or_null(camel(owner_user_id)), depth,
                or_default(camel(can_connect)), or_default(tags), named(status, "state"))
};

struct Wrapped {
    Device device;
    JSON_RECORD(Wrapped, device)
};
struct Reply {
    std::variant<Device, Wrapped> form;
    JSON_FORMS(Reply, form)
};

struct Numbers {
    std::uint8_t byte;
    std::int64_t large;
    double real;
    UtcTime at;
    JSON_RECORD(Numbers, byte, large, real, at)
};

TEST(JsonRecord, FieldsAreCounted) {
    using json_detail::has_fields;
    static_assert(has_fields<Device>(std::make_index_sequence<6>()));
    static_assert(!has_fields<Device>(std::make_index_sequence<7>()));
}

TEST(JsonRecord, SupportsAlternativeNamesAndDefaults) {
    const Device plain{"1", std::nullopt, std::nullopt, false, {"new"}, Status::Active};
    const Device full{"1", "u", -1, true, {}, Status::Pending};
    struct Case {
        std::string_view text;
        const Device& device;
    };
    for (const Case& c : {
             Case{R"({"id":"1","state":"ACTIVE"})", plain},
             {R"({"deviceId":"1","ownerUserId":null,"depth":null,"state":"APPROVED"})", plain},
             {R"({"device_id":"1","state":{"ACTIVE":null},"":1,"status":"PENDING"})", plain},
             {R"({"id":"1","ownerUserId":"u","depth":-1,"canConnect":true,"tags":[],"state":"PENDING"})",
              full},
             {R"({"id":"1","owner_user_id":"u","depth":-1,"can_connect":true,"tags":[],"state":"PENDING"})",
              full},
             {R"(["1","u",-1,true,[],"PENDING"])", full},
         }) {
        EXPECT_EQ(read_json<Device>(c.text), c.device) << c.text;
    }
    EXPECT_EQ(write_json(plain),
              R"({"id":"1","ownerUserId":null,"canConnect":false,"tags":["new"],"state":"ACTIVE"})");
}

TEST(JsonRecord, ErrorsContainTheKeyAsWritten) {
    struct Case {
        std::string_view text;
        std::string_view error;
    };
    for (
        const Case& c : {
            Case{R"({"state":"ACTIVE"})", "missing field `id` at line 1 column 18"},
            {R"({"id":"1"})", "missing field `state` at line 1 column 10"},
            {R"({"id":"1","device_id":"1"})", "duplicate field `id` at line 1 column 25"},
            {R"({"ownerUserId":"","owner_user_id":""})", "duplicate field `ownerUserId` at line 1 column 36"},
            {R"({"canConnect":null})", "invalid type: null, expected a boolean at line 1 column 18"},
            {R"({"depth":2147483648})",
             "invalid type: integer `2147483648`, expected i32 at line 1 column 20"},
            {R"({"state":"active"})",
             "unknown variant `active`, expected one of `PENDING`, `ACTIVE`, `APPROVED` at line 1 column 17"},
            {R"(["1",null,null])",
             "invalid length 5, expected struct Device with 6 elements at line 1 column 15"},
        }) {
        EXPECT_EQ(read_json<Device>(c.text).error(), c.error) << c.text;
    }
}

TEST(JsonRecord, VariantUsesTheFirstMatchingAlternative) {
    const Device device{"1", std::nullopt, std::nullopt, false, {"new"}, Status::Active};
    EXPECT_EQ(read_json<Reply>(R"({"id":"1","state":"ACTIVE","device":{}})"), Reply{device});
    EXPECT_EQ(read_json<Reply>(R"({"device":{"id":"1","state":"ACTIVE"}})"), Reply{Wrapped{device}});
    EXPECT_EQ(read_json<Reply>(R"({"device":{"id":"1"}})").error(),
              "data did not match any variant of untagged enum Reply");
    EXPECT_EQ(read_json<Reply>("{").error().find("data did not match"), std::string::npos);
}

TEST(JsonRecord, ReadsAndWritesNumbersAndTimes) {
    using namespace std::chrono;
    const Numbers numbers{255, std::numeric_limits<std::int64_t>::min(), 5,
                          sys_days(2025y / 3 / 1) + 10h + 250ms};
    const std::string text = write_json(numbers);
    EXPECT_EQ(text,
              R"({"byte":255,"large":-9223372036854775808,"real":5.0,"at":"2025-03-01T10:00:00.250+00:00"})");
    EXPECT_EQ(read_json<Numbers>(text), numbers);
    EXPECT_EQ(read_json<Numbers>(R"([255,-9223372036854775808,5,"2025-03-01T12:00:00.25+02:00"])"), numbers);

    for (std::string_view wrong :
         {R"([256,0,0,"2025-03-01T10:00:00Z"])", R"([-1,0,0,"2025-03-01T10:00:00Z"])",
          R"([0,9223372036854775808,0,"2025-03-01T10:00:00Z"])", R"([0,1.0,0,"2025-03-01T10:00:00Z"])",
          R"([0,0,"1","2025-03-01T10:00:00Z"])", R"([0,0,0,"2025-03-01"])", R"([0,0,0,5])"}) {
        EXPECT_FALSE(read_json<Numbers>(wrong)) << wrong;
    }
}

}  // namespace
}  // namespace quillomar::base
