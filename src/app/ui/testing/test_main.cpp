#include <gtest/gtest.h>

#include <QApplication>

#include "base/testing/last_threads.h"
#include "base/testing/temporary_folder.h"

int main(int count, char** arguments) {
    ::testing::InitGoogleTest(&count, arguments);
    quillomar::testing::wait_for_last_threads_at_exit();
    const quillomar::testing::TemporaryFolder home;  // protects the settings of the user who runs the tests
    qputenv("HOME", home.path().c_str());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication app(count, arguments);
    return RUN_ALL_TESTS();
}
