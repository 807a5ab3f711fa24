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

/// Waits on this machine for the person's browser, which comes back from the portal with a code. It listens
/// as long as it lives.
class BrowserCallback : public QObject {
    Q_OBJECT
 public:
    /// Only whoever brings the `state` is believed.
    static std::expected<std::unique_ptr<BrowserCallback>, base::IoError> listen(std::string state);

    /// Where the browser is to come back to.
    std::string address() const;
    /// The first good code.
    QFuture<std::string> code() const { return code_.future(); }

 private:
    class Visit;

    BrowserCallback(std::string state, base::TcpListener listener, std::uint16_t port);
    void accept();
    /// The whole reply to a request's head.
    std::string answer(std::string_view head);
    bool is_for_us(std::string_view head) const;

    const std::string state_;
    const base::TcpListener listener_;
    const std::uint16_t port_;
    QSocketNotifier arrivals_;
    QTimer pause_;
    QPromise<std::string> code_;
    bool has_code_ = false;
};

}  // namespace quillomar::app
