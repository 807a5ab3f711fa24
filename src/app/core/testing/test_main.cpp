#include <gtest/gtest.h>

#include <QCoreApplication>

#include "base/testing/last_threads.h"
#include "base/testing/temporary_folder.h"

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    const quillomar::testing::TemporaryFolder home;  // whoever runs the tests keeps their own settings
    qputenv("HOME", home.path().c_str());
    int result = 0;
    {
        const QCoreApplication app(count, arguments);
        result = RUN_ALL_TESTS();
    }
    quillomar::testing::see_last_threads_off();
    return result;
}
