#include <gmock/gmock.h>

#include "base/testing/environment.h"
#include "base/testing/loopback.h"
#include "base/testing/temporary_folder.h"
#include "client_library.h"

namespace quillomar::testing {
namespace {

using bridge::CallMode;
using ::testing::HasSubstr;

const ClientLibrary& library = ClientLibrary::loaded();

Bytes operator""_bytes(const char* text, std::size_t length) { return to_bytes(bytes_of({text, length})); }

TEST(Calls, ValuesKeepTheirTypes) {
    // connect(text) returns a text.
    EXPECT_EQ(library.ask(25, CallMode::Free, "\x03\0\0\0 a "_bytes),
              "\x21\0\0\0stub-session-12638187200555641996"_bytes);
    // pop_selector_config_dto_default() returns five 32-bit numbers, one of them a floating-point number, and
    // more.
    const Bytes config = library.ask(40, CallMode::Free, {}).value();
    EXPECT_EQ(Bytes(config.begin(), config.begin() + 24),
              "\x03\0\0\0\x20\x03\0\0\x90\x5f\x01\0\0\0\0\0\0\0\xd0\x3f\x1e\0\0\0"_bytes);
    EXPECT_EQ(config.size(), 9 * 4 + 2 * 8 + 1u);
    // session_crypto(i64) returns an optional text.
    EXPECT_EQ(library.ask(47, CallMode::Free, Bytes(8, 1)), Bytes{0});
}

TEST(Calls, MalformedArgumentsFailOnlyTheirCall) {
    const auto failure = [](std::int32_t function, CallMode mode, const Bytes& arguments) {
        return library.ask(function, mode, arguments).error();
    };
    EXPECT_THAT(failure(25, CallMode::Free, "\x04\0\0\0abc"_bytes), HasSubstr("connect: "));
    EXPECT_THAT(failure(25, CallMode::Free, "\xff\xff\xff\xff"_bytes), HasSubstr("connect: "));
    EXPECT_THAT(failure(25, CallMode::Free, "\x01\0\0\0\xff"_bytes), HasSubstr("connect: "));
    EXPECT_THAT(failure(25, CallMode::Free, "\x01\0\0\0ab"_bytes), HasSubstr("connect: "));
    EXPECT_THAT(failure(64, CallMode::Free, Bytes{2}), HasSubstr("set_audio_muted: "));
    Bytes options(8 + 4 + 8 + 4 + 4);
    EXPECT_TRUE(library.ask(44, CallMode::Ordered, options));
    options[8] = 4;  // an unknown quality
    EXPECT_THAT(failure(44, CallMode::Ordered, options), HasSubstr("session_apply_video_options: "));
    for (const std::int32_t none : {0, 84, -1, 22}) {
        EXPECT_THAT(failure(none, CallMode::Free, {}), HasSubstr("no such call")) << none;
    }
    EXPECT_THAT(failure(25, CallMode::Sync, "\x01\0\0\0a"_bytes), HasSubstr("no such call"));
    EXPECT_EQ(library.ask<bridge::call::connect>("  ").error(), "host address is required");
}

/// Otherwise, the host would end the session.
TEST(Calls, EventsThatHostsCantReadAreNotSent) {
    const auto refusal = [](const bridge::InputEvent& event) {
        return library.ask<bridge::call::session_send_input_event>(0, event)->error->code;
    };
    using bridge::InputEventKind;
    EXPECT_EQ(refusal({.kind = InputEventKind::Keyboard, .modifiers = 64}), "invalid_input_event");
    EXPECT_EQ(refusal({.kind = InputEventKind::Keyboard, .code_point = 'a'}), "invalid_input_event");
    EXPECT_EQ(refusal({.kind = InputEventKind::Mouse, .buttons = 0x101}), "invalid_session")
        << "buttons that hosts don't know are no error";
}

void end_in_the_middle_of_calls() {
    Bytes names;
    base::pack(names, std::tuple(std::string("account"), std::string("laptop")));
    for (int i = 0; i < 30; ++i) library.begin(bridge::call::trust_generate_controller_key::kNumber, names);
    std::exit(0);
}

TEST(Calls, AppCanExitDuringCalls) {
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    TemporaryFolder folder;
    ScopedEnvironment environment;
    environment.set("HOME", folder.path());
    EXPECT_EXIT(end_in_the_middle_of_calls(), ::testing::ExitedWithCode(0), "");
}

TEST(Calls, HangingConnectsDontBlockOtherCalls) {
    TemporaryFolder folder;
    ScopedEnvironment environment;
    environment.set("HOME", folder.path());
    const auto silent = loopback_socket();
    const auto key_file = (folder / "device.key").string();
    bridge::ConnectParams params;
    params.host_id = std::string(32, 'a');
    params.identity = library.ask<bridge::call::client_identity_load_or_create>(key_file)->identity.value();
    params.direct_addr = silent.local_address()->text();
    params.timeout_ms = 5000;
    Bytes arguments;
    base::pack(arguments,
               std::tuple(params, library.ask<bridge::call::trust_controller_key_session>().value()));

    std::vector<std::int64_t> connects;
    connects.reserve(8);
    for (int i = 0; i < 8; ++i)
        connects.push_back(library.begin(bridge::call::connect_v2::kNumber, arguments));
    const Instant start = base::monotonic_now();
    for (int i = 0; i < 50; ++i) EXPECT_TRUE(library.ask<bridge::call::trust_local_status>());
    EXPECT_LT(base::monotonic_now() - start, 4s) << "must not wait for the connects";
    for (const std::int64_t port : connects) {
        const Bytes answer = library.finish(port).value();
        base::ByteReader reader(answer);
        bridge::ConnectResult result;
        ASSERT_TRUE(base::unpack(reader, result));
        EXPECT_EQ(result.error->code, "rendezvous") << result.error->message;
    }
}

}  // namespace
}  // namespace quillomar::testing
