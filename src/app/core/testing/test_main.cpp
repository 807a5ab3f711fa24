#include <gtest/gtest.h>

#include <QCoreApplication>

#include "base/testing/last_threads.h"
#include "base/testing/temporary_folder.h"

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    // The tests must not change the settings of the user who runs them.
    const quillomar::testing::TemporaryFolder home;
    qputenv("HOME", home.path().c_str());
    int result = 0;
    {
        const QCoreApplication app(count, arguments);
        result = RUN_ALL_TESTS();
    }
    quillomar::testing::wait_for_last_threads();
    return result;
}
