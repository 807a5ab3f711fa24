#include <gtest/gtest.h>

#include <QCoreApplication>

#include "base/testing/temporary_folder.h"

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    const quillomar::testing::TemporaryFolder home;  // whoever runs the tests keeps their own settings
    qputenv("HOME", home.path().c_str());
    const QCoreApplication app(count, arguments);
    return RUN_ALL_TESTS();
}
