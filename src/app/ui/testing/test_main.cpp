#include <gtest/gtest.h>

#include <QApplication>

#include "base/testing/temporary_folder.h"

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    const quillomar::testing::TemporaryFolder home;  // whoever runs the tests keeps their own settings
    qputenv("HOME", home.path().c_str());
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QApplication app(count, arguments);
    return RUN_ALL_TESTS();
}
