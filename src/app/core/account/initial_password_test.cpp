#include "app/core/account/initial_password.h"

#include <gtest/gtest.h>

#include <set>

namespace quillomar::app {
namespace {

TEST(InitialPasswordTest, AvoidsAmbiguousCharacters) {
    std::set<QChar> used;
    for (int i = 0; i < 500; ++i) {
        const QString password = generate_initial_password();
        ASSERT_EQ(password.size(), 17);
        ASSERT_TRUE(password.startsWith("Zq!"));
        for (const QChar letter : password.mid(3)) used.insert(letter);
    }
    EXPECT_EQ(used.size(), 55u);
    for (const char unclear : {'I', 'O', 'i', 'l', 'o', '0', '1'})
        EXPECT_FALSE(used.contains(QChar(unclear)));
}

}  // namespace
}  // namespace quillomar::app
