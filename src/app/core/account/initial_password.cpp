#include "app/core/account/initial_password.h"

#include "crypto/suite.h"

namespace quillomar::app {

QString generate_initial_password() {
    constexpr qsizetype kLength = 17;
    // Without I, O, i, l, o, 0 and 1, which look alike.
    constexpr std::string_view kAlphabet = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghjkmnpqrstuvwxyz23456789";
    constexpr std::size_t kFair = 256 / kAlphabet.size() * kAlphabet.size();  // each letter as likely

    QString password = QStringLiteral("Zq!");  // for services that want a sign and both cases
    while (password.size() < kLength) {
        std::array<std::uint8_t, 1> random;
        crypto::fill_random(random);
        if (random[0] < kFair) password += QLatin1Char(kAlphabet[random[0] % kAlphabet.size()]);
    }
    return password;
}

}  // namespace quillomar::app
