#include <gtest/gtest.h>

#include <QCoreApplication>

#include "app/core/testing/fresh_homes.h"
#include "base/testing/last_threads.h"

int main(int count, char** arguments) {
    ::testing::InitGoogleTest(&count, arguments);
    quillomar::testing::wait_for_last_threads_at_exit();
    quillomar::app::testing::FreshHomes::install();
    const QCoreApplication app(count, arguments);
    return RUN_ALL_TESTS();
}
