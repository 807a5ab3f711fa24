#include "app/core/account/initial_password.h"

#include "crypto/suite.h"

namespace quillomar::app {

QString generate_initial_password() {
    constexpr qsizetype kLength = 17;
    // Without I, O, i, l, o, 0 and 1, which are easily confused.
    constexpr std::string_view kAlphabet = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghjkmnpqrstuvwxyz23456789";
    // Random bytes from this value on are skipped, so that all characters are equally likely.
    constexpr std::size_t kFair = 256 / kAlphabet.size() * kAlphabet.size();

    // The prefix satisfies services that require a special character and both cases.
    QString password = QStringLiteral("Zq!");
    while (password.size() < kLength) {
        std::array<std::uint8_t, 1> random;
        crypto::fill_random(random);
        if (random[0] < kFair) password += QLatin1Char(kAlphabet[random[0] % kAlphabet.size()]);
    }
    return password;
}

}  // namespace quillomar::app
