#include "app/core/account/required_update.h"

#include <gtest/gtest.h>

#include "app/core/account/account_session_manager.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

TEST(RequiredUpdateTest, PromptsOncePerVersion) {
    FakeLibrary library;
    AccountSessionManager account(library);
    RequiredUpdate& update = account.required_update;
    const bridge::AccountErrorInfo refused{{}, "server_error", "server error 426: upgrade"};
    EXPECT_TRUE(account.note_client_version_unsupported(refused));
    EXPECT_TRUE(account.note_client_version_unsupported(refused));
    EXPECT_TRUE(update.upgrade_required());
    EXPECT_EQ(library.calls<call::account_check_for_update>().size(), 1);
    library.fail_call<call::account_check_for_update>("offline");
    ASSERT_TRUE(wait_until([&] { return update.prompt().has_value(); }));
    EXPECT_FALSE(update.prompt()->result) << "the prompt is shown even if the check fails";
    EXPECT_TRUE(update.prompt()->back_to_sign_in);

    const RequiredUpdate::Prompt found{.result = {{.status = "below_minimum", .latest_version = "5.0.0"}}};
    update.offer(found);
    EXPECT_FALSE(update.prompt()->result) << "one dialog at a time";
    update.close();
    update.offer(found);
    EXPECT_EQ(update.prompt()->result, found.result);
    update.close();
    update.offer(found);
    EXPECT_FALSE(update.prompt());

    update.prompt_required_update({});
    account.local_sign_out();
    library.answer<call::account_check_for_update>({.status = "below_minimum", .latest_version = "6.0.0"});
    result(account.begin_sign_in());
    EXPECT_FALSE(update.prompt()) << "the user has signed out since the request";
    EXPECT_FALSE(update.upgrade_required());

    update.prompt_required_update({});
    account.local_sign_out();
    update.prompt_required_update({});
    EXPECT_EQ(library.calls<call::account_check_for_update>().size(), 4)
        << "the check is repeated after a new sign-in";
}

TEST(RequiredUpdateTest, RequiredUpdateReplacesAnOptionalOne) {
    FakeLibrary library;
    RequiredUpdate update(library);
    const auto offer = [&](const char* version, bool required) {
        update.offer({.result = {{.status = "", .latest_version = version}}, .required = required});
    };
    offer("5.1.0", false);
    offer("5.1.0", true);
    EXPECT_TRUE(update.prompt()->required);
    offer("5.2.0", false);
    EXPECT_TRUE(update.prompt()->required);
    update.close();

    offer("5.3.0", false);
    update.prompt_required_update({});
    update.close();
    library.answer<call::account_check_for_update>({.status = "", .latest_version = "5.3.0"});
    EXPECT_TRUE(wait_until([&] { return update.prompt().has_value(); }))
        << "only the optional update was dismissed";
}

}  // namespace
}  // namespace quillomar::app::testing
