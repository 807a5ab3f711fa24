#include <fmt/format.h>

#include <QCoreApplication>

#include "app/core/app/app.h"
#include "app/core/common/client_library.h"
#include "app/core/sign_in/sign_in.h"
#include "app/core/testing/result.h"
#include "app/shell/key_store.h"
#include "totp.h"

/// quillomar-signed-in EMAIL PASSWORD TOTP_SECRET: prepares the app's data without a window, like a user on
/// the first day. Afterwards, the app is signed in, and may control the account's computers. Prints this
/// device's controller key.
using namespace quillomar;
using namespace quillomar::app;
using quillomar::app::testing::result;
using quillomar::app::testing::wait_until;

int main(int count, char** arguments) {
    const QCoreApplication application(count, arguments);
    if (count != 4) return 2;
    shell::log_key_protection();
    const auto code = [&] { return QString::fromStdString(quillomar::testing::totp_code(arguments[3])); };

    ClientLibrary library(client_library_path(QCoreApplication::applicationFilePath()));
    App app(library);
    SignIn sign_in(library, app.account, app.navigator);
    result(sign_in.sign_in_with_totp(arguments[1], arguments[2]));
    result(sign_in.finish_totp_sign_in(code()));
    if (!app.account.session()) {
        fmt::print(stderr, "Sign-in failed: {}\n", sign_in.message().to_string().toStdString());
        return 1;
    }
    result(app.trust_center.open());
    result(app.trust_center.generate_from_page());
    // The key is moved to its current storage first, because signing during the move would fail.
    result(app.registration.run_trust_startup_once());
    result(app.trust_center.request_grant_from_page());
    app.trust_center.approve_from_page(GrantDecision::Approve, code());
    const auto& trust = app.trust_center.state();
    const bool approved = wait_until([&] { return trust.approval_status.has_value(); });
    if (!approved)
        fmt::print(stderr, "Authorization failed: {}\n", trust.action_error ? trust.action_error->code : "");
    if (trust.controller_key) fmt::print("{}\n", trust.controller_key->controller_raw_pubkey_hex);
    app.end();
    QCoreApplication::exec();
    return approved ? 0 : 1;
}
