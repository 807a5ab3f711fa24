#include "app/core/common/open_external_url.h"

#include "app/core/common/background_process.h"
#include "app/core/common/future_timeout.h"

namespace quillomar::app {

/// If xdg-open still runs after this time, it has started the browser in its own process.
constexpr std::chrono::seconds kStarterTime{3};

QFuture<bool> open_external_url(const QString& url) {
    QProcess* const starter = new_background_process();
    starter->setStandardInputFile(QProcess::nullDevice());
    starter->setStandardOutputFile(QProcess::nullDevice());
    starter->setStandardErrorFile(QProcess::nullDevice());
    const auto opened = QtFuture::connect(starter, &QProcess::finished)
                            .then([](const std::tuple<int, QProcess::ExitStatus>& end) {
                                return end == std::tuple(0, QProcess::NormalExit);
                            });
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
