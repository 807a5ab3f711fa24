#include "app/ui/window/run_app.h"

#include <sys/socket.h>

#include <QApplication>
#include <QClipboard>
#include <QMimeData>
#include <QSocketNotifier>
#include <QTimer>
#include <csignal>

#include "app/core/app/app.h"
#include "app/core/app/single_instance.h"
#include "app/core/common/app_logger.h"
#include "app/core/common/client_library.h"
#include "app/core/common/system_clipboard.h"
#include "app/shell/key_store.h"
#include "app/ui/controls/dialog.h"
#include "app/ui/controls/label.h"
#include "app/ui/window/main_window.h"
#include "base/environment.h"
#include "base/log_streams.h"

namespace quillomar::app {
namespace {

constexpr Text kRunning{u"Quillomar is already running", u"Quillomar 已在运行", u"Quillomar 已在執行"};
constexpr Text kCantComeForward{
    u"Another Quillomar window is open but could not be brought to the front. Switch to it, or quit it (including older versions) and start Quillomar again.",
    u"另一个 Quillomar 窗口已打开，但无法切换到前台。请手动切换到该窗口，或将其退出（包括旧版本）后重新启动 Quillomar。",
    u"另一個 Quillomar 視窗已開啟，但無法切換到最上層。請手動切換到該視窗，或將其結束（包括舊版本）後重新啟動 Quillomar。"};
constexpr Text kOk{u"OK", u"好", u"好"};

/// Qt's errors are also written to the log.
QtMessageHandler previous_message_handler = nullptr;
void log_qt_message(QtMsgType type, const QMessageLogContext& context, const QString& message) {
    if (type == QtCriticalMsg || type == QtFatalMsg) log_error("toolkit", message.toStdString());
    if (previous_message_handler) previous_message_handler(type, context, message);
}

void show_already_running() {
    QWidget window;
    window.setWindowTitle("Quillomar");
    window.resize(480, 260);
    window.show();
    AppDialog dialog{.title = kRunning, .content = new Label(kCantComeForward), .primary = {.label = kOk}};
    show_app_dialog(&window, std::move(dialog)).then(&window, [](const QVariant&) { QApplication::exit(); });
    QApplication::setQuitOnLastWindowClosed(true);
    QApplication::exec();
}

/// Ends the app in order when the user logs out of the desktop, and after `kill` or Ctrl+C.
int signal_pipe[2];
void end_on_signals(App& app) {
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0, signal_pipe) != 0) return;
    auto* const notifier = new QSocketNotifier(signal_pipe[1], QSocketNotifier::Read, &app);
    QObject::connect(notifier, &QSocketNotifier::activated, &app, [&app, notifier] {
        notifier->setEnabled(false);
        app.end();
    });
    for (const int number : {SIGTERM, SIGINT, SIGHUP})
        std::signal(number, [](int) { std::ignore = ::write(signal_pipe[0], "", 1); });
}

/// Makes Qt hand copied text over to the desktop's clipboard manager. Otherwise, it would be lost when the
/// app ends. Managers aren't asked to forget secrets here, because the user may still need them.
void hand_over_copied_text() {
    const QString copied = last_copied_text();
    if (copied.isEmpty()) return;
    auto* const content = new QMimeData;
    content->setText(copied);
    if (clipboard_has_secret()) content->setData(platform::kSecretFormat, "secret");
    // Otherwise, this process would request the text from Qt, too, and Qt can't answer two programs then.
    close_system_clipboard();
    QGuiApplication::clipboard()->setMimeData(content);
}

}  // namespace

int run_app(int count, char** arguments, const std::function<void(MainWindow&)>& watch) {
    base::detach_from_log_readers();
    QApplication::setDesktopFileName("quillomar");
    // KDE and Sway let X11 programs, and so `platform::open_clipboard()`, use the clipboard only while the
    // window with the focus is one of theirs.
    constexpr const char* kPlatform = "QT_QPA_PLATFORM";
    const bool is_platform_chosen = qEnvironmentVariableIsSet(kPlatform);
    if (!is_platform_chosen) qputenv(kPlatform, "xcb;wayland");
    QApplication application(count, arguments);
    if (!is_platform_chosen) qunsetenv(kPlatform);  // programs that the app starts can use Wayland
    QApplication::setApplicationName("Quillomar");
    QApplication::setQuitOnLastWindowClosed(false);
    previous_message_handler = qInstallMessageHandler(log_qt_message);
    restore_language();

    SingleInstance instance;
    switch (instance.take(base::application_support_folder())) {
        case SingleInstance::Result::First: break;
        case SingleInstance::Result::HandedOver: return 0;
        case SingleInstance::Result::Unanswered: show_already_running(); return 0;
    }
    shell::log_key_protection();

    ClientLibrary library(client_library_path(QCoreApplication::applicationFilePath()));
    App app(library);
    MainWindow window(app);
    window.show_at_saved_position();
    QObject::connect(&instance, &SingleInstance::activation_requested, &window, &MainWindow::bring_to_front);
    QObject::connect(&app, &App::ending, &instance, &SingleInstance::begin_shutdown);
    end_on_signals(app);
    // Work that the first screen doesn't need is done after it has been painted. The first call opens the
    // client library.
    constexpr auto kOnceLater =
        static_cast<Qt::ConnectionType>(Qt::QueuedConnection | Qt::SingleShotConnection);
    QObject::connect(&window, &MainWindow::painted, &app.start, &Start::run, kOnceLater);
    QObject::connect(&window, &MainWindow::painted, &window, &MainWindow::show_icon, kOnceLater);
    // The clipboard must be known before the user pastes for the first time.
    QObject::connect(&window, &MainWindow::painted, &app, &system_clipboard, kOnceLater);
    if (watch) watch(window);
    const int code = QApplication::exec();
    hand_over_copied_text();
    return code;
}

}  // namespace quillomar::app
