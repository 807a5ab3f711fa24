#include <gtest/gtest.h>

#include <QApplication>

#include "base/testing/last_threads.h"
#include "base/testing/temporary_folder.h"

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    const quillomar::testing::TemporaryFolder home;  // protects the settings of the user who runs the tests
    qputenv("HOME", home.path().c_str());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    int result = 0;
    {
        const QApplication app(count, arguments);
        result = RUN_ALL_TESTS();
    }
    quillomar::testing::wait_for_last_threads();
    return result;
}
