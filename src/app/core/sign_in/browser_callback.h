#pragma once

#include <QFuture>
#include <QObject>
#include <QPromise>
#include <QSocketNotifier>
#include <QTimer>
#include <expected>
#include <memory>

#include "base/tcp_stream.h"

namespace quillomar::app {

/// Listens on this computer for the user's browser, which the portal redirects here with a code. Listens as
/// long as the object lives.
class BrowserCallback : public QObject {
    Q_OBJECT
 public:
    /// Accepts only requests that contain `state`.
    static std::expected<std::unique_ptr<BrowserCallback>, base::IoError> listen(std::string state);

    /// Returns the URL that the portal has to redirect to.
    std::string address() const;
    /// Returns the first code with the correct state.
    QFuture<std::string> code() const { return code_.future(); }

 private:
    class BrowserConnection;

    BrowserCallback(std::string state, base::TcpListener listener, std::uint16_t port);
    void accept();
    /// Returns the complete reply to a request.
    std::string answer(std::string_view head);
    bool has_local_host_header(std::string_view head) const;

    const std::string state_;
    const base::TcpListener listener_;
    const std::uint16_t port_;
    QSocketNotifier arrivals_;
    QTimer pause_;
    QPromise<std::string> code_;
    bool has_code_ = false;
};

}  // namespace quillomar::app
