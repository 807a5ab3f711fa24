#include "app/core/common/open_external_url.h"

#include <QProcess>

#include "app/core/common/future_timeout.h"
#include "base/open_file_limit.h"

namespace quillomar::app {

/// If xdg-open still runs after this time, it has started the browser in its own process.
constexpr std::chrono::seconds kStarterTime{3};

QFuture<bool> open_external_url(const QString& url) {
    // This has no parent, so that the browser stays open when the app exits.
    auto* const starter = new QProcess;
    QObject::connect(starter, &QProcess::finished, starter, &QObject::deleteLater);
    starter->setStandardInputFile(QProcess::nullDevice());
    starter->setStandardOutputFile(QProcess::nullDevice());
    starter->setStandardErrorFile(QProcess::nullDevice());
    const auto opened = QtFuture::connect(starter, &QProcess::finished)
                            .then([](const std::tuple<int, QProcess::ExitStatus>& end) {
                                return end == std::tuple(0, QProcess::NormalExit);
                            });
    starter->setChildProcessModifier([] { base::restore_open_file_limit(); });
    starter->start(QStringLiteral("xdg-open"), {url});
    if (!starter->waitForStarted()) {
        delete starter;
        return QtFuture::makeReadyFuture(false);
    }
    return with_timeout(kStarterTime, opened).then([](std::optional<bool> in_time) {
        return in_time.value_or(true);
    });
}

}  // namespace quillomar::app
