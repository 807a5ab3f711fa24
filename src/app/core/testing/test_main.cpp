#include <gtest/gtest.h>

#include <QCoreApplication>

#include "base/testing/last_threads.h"
#include "base/testing/temporary_folder.h"

int main(int count, char** arguments) {
    ::testing::InitGoogleTest(&count, arguments);
    quillomar::testing::wait_for_last_threads_at_exit();
    // The tests must not change the settings of the user who runs them.
    const quillomar::testing::TemporaryFolder home;
    qputenv("HOME", home.path().c_str());
    const QCoreApplication app(count, arguments);
    return RUN_ALL_TESTS();
}
