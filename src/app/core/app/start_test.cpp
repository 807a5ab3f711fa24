#include "app/core/app/start.h"

#include <gtest/gtest.h>

#include <fstream>

#include "app/core/app/app.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"
#include "base/files.h"
#include "base/testing/environment.h"
#include "base/testing/temporary_folder.h"

namespace quillomar::app::testing {
namespace {

TEST(StartTest, ShowsTheConnectPageOrAnError) {
    FakeLibrary library;
    App app(library);
    EXPECT_EQ(app.navigator.pages(), std::vector{Page::Start});

    library.fail_call<call::account_load_session>("no such library");
    app.start.run();
    EXPECT_TRUE(wait_until([&] { return app.start.phase() == Start::Phase::Error; }));
    EXPECT_EQ(app.start.failure().text.to_string(), "no such library");

    library.answer<call::account_load_session>({});
    app.start.run();
    EXPECT_TRUE(wait_until([&] { return app.navigator.pages() == std::vector{Page::Connect}; }));
}

TEST(StartTest, ShowsTheHomePageIfSignedIn) {
    FakeLibrary library;
    App app(library);
    app.account.service.origin = "http://127.0.0.1:1";
    library.answer<call::account_load_session>(
        {.session = {{.base_url = "http://127.0.0.1:1", .access_token = "token"}}});
    app.start.run();
    EXPECT_TRUE(wait_until([&] { return app.navigator.pages() == std::vector{Page::Home}; }));
}

TEST(StartTest, StartsTheHostIfItIsAllowedButNotRunning) {
    const quillomar::testing::TemporaryFolder folder;
    quillomar::testing::ScopedEnvironment environment;
    environment.set("PATH", folder.path().string() + ":/usr/bin:/bin");
    std::ofstream(folder / "launchctl") << "#!/bin/sh\necho $1 > " << (folder / "called").string() << "\n";
    std::filesystem::permissions(folder / "launchctl", std::filesystem::perms::owner_all);
    FakeLibrary library;
    App app(library);
    library.answer<call::account_load_session>({});
    app.start.run();
    EXPECT_TRUE(wait_until([&] { return base::read_text_file(folder / "called", 100) == "kickstart\n"; }));
}

TEST(StartTest, RemovesALoginOfAnotherAccountService) {
    FakeLibrary library;
    App app(library);
    library.answer<call::account_load_session>(
        {.session = {{.base_url = "https://old.example.com", .access_token = "token"}}});
    library.answer_always<call::account_save_session>({});
    app.start.run();
    EXPECT_TRUE(wait_until([&] { return app.navigator.pages() == std::vector{Page::SignIn}; }));
    EXPECT_FALSE(app.account.session());
    const auto saved = library.calls<call::account_save_session>();
    ASSERT_EQ(saved.size(), 1);
    EXPECT_FALSE(std::get<0>(saved[0]).access_token) << "the saved login is removed";
}

}  // namespace
}  // namespace quillomar::app::testing
