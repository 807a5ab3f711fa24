#include "app/core/hosting/this_computer.h"

#include <gtest/gtest.h>

#include <QPromise>

#include "app/core/app/app.h"
#include "app/core/testing/fake_library.h"
#include "app/core/testing/result.h"

namespace quillomar::app::testing {
namespace {

TEST(ThisComputerTest, IgnoresAStatusThatWasReadBeforeAnAction) {
    FakeLibrary library;
    library.answer_always<call::client_identity_load>({});
    App app(library);
    using Result = HostResult<HelperRunResult>;
    QPromise<Result> slow;
    slow.start();
    bool is_first = true;
    ThisComputer computer(
        library, app.account, app.registration, [&](const QString&, const QStringList&, const QString&) {
            if (std::exchange(is_first, false)) return slow.future();
            return QtFuture::makeReadyFuture(Result(HelperRunResult{.output = "state = running"}));
        });
    const auto reading = computer.refresh_service();
    (void)result(computer.issue_one_time_code());
    ASSERT_TRUE(computer.service() && computer.service()->running);

    slow.addResult(HelperRunResult{.exit_code = 113});  // the service was unknown
    slow.finish();
    result(reading);
    EXPECT_TRUE(computer.service()->running);
}

}  // namespace
}  // namespace quillomar::app::testing
