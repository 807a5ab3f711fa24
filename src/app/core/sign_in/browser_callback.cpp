#include "app/core/sign_in/browser_callback.h"

#include <fmt/format.h>
#include <unistd.h>

#include <QUrl>
#include <QUrlQuery>
#include <cstring>
#include <fstream>
#include <set>
#include <vector>

#include "app/core/common/localized_text.h"
#include "base/strings.h"

namespace quillomar::app {
namespace {

const base::IpAddress kThisMachine = base::IpAddress::v4(127, 0, 0, 1);
constexpr std::size_t kMaxHeadSize = 16 * 1024;
constexpr std::chrono::milliseconds kPause{100};
/// Maximum number of connections that are accepted before a pause. If it was small, another user could fill
/// the queue, and the browser would have to wait for minutes.
constexpr std::size_t kMaxAtOnce = 512;

constexpr Text kSignedIn{u"You are signed in and can close this page.", u"登录成功，可关闭此页",
                         u"登入成功，可關閉此頁"};
constexpr Text kNotForUs{u"This sign-in could not be verified. Go back to the app and try again.",
                         u"登录校验失败，请返回应用重试", u"無法驗證此次登入，請返回應用程式再試一次"};

constexpr const char* kPage = R"(<!doctype html>
<html lang="{}"><head><meta charset="utf-8"><meta name="viewport" content="width=device-width, initial-scale=1">
<title>Quillomar</title><style>
body {{ margin: 0; height: 100vh; display: flex; flex-direction: column; align-items: center;
       justify-content: center; background: #f5f5f7; font-family: system-ui, sans-serif }}
p {{ margin: 0; font-size: 20px; font-weight: 600; color: {} }}
small {{ margin-top: 8px; font-size: 13px; color: #86868b }}
</style></head><body><p>{}</p><small>Quillomar</small></body></html>
)";

std::string page(std::string_view status, std::string_view colour, const LocalizedText& words) {
    const std::string body =
        fmt::format(kPage, language_code().toStdString(), colour, words.to_string().toStdString());
    return fmt::format(
        "HTTP/1.1 {}\r\nContent-Type: text/html; charset=utf-8\r\nCache-Control: no-store\r\n"
        "Content-Length: {}\r\nConnection: close\r\n\r\n{}",
        status, body.size(), body);
}

/// Formats the address like /proc/net/tcp.
std::string listed(const base::SocketAddress& address) {
    std::uint32_t ip = 0;
    std::memcpy(&ip, address.ip.octets().data(), sizeof ip);
    return fmt::format("{:08X}:{:04X}", ip, address.port);
}

/// Returns the other ends of all connections that programs of this user have opened to the callback. Other
/// users of this computer can read the browser's command line, which contains the state, and could sign the
/// app in to their own account.
std::set<std::string> connections_of_this_user(const base::SocketAddress& callback) {
    const std::string this_user = std::to_string(::getuid());
    std::set<std::string> own;
    const auto read = [&](const char* list, const std::string& prefix) {
        const std::string callback_end = prefix + listed(callback);
        std::ifstream connections(list);
        std::string number, local, remote, state, queues, timer, retransmissions, user, rest;
        while (connections >> number >> local >> remote >> state >> queues >> timer >> retransmissions >>
               user) {
            std::getline(connections, rest);
            if (remote == callback_end && user == this_user) own.insert(local.substr(prefix.size()));
        }
    };
    read("/proc/net/tcp", "");
    read("/proc/net/tcp6", "0000000000000000FFFF0000");  // IPv4 addresses on an IPv6 socket
    return own;
}

}  // namespace

/// A connection from the browser. It handles a single request.
class BrowserCallback::BrowserConnection : public QObject {
 public:
    BrowserConnection(BrowserCallback& callback, base::TcpStream stream)
        : QObject(&callback),
          callback_(callback),
          stream_(std::move(stream)),
          input_(stream_.fd(), QSocketNotifier::Read) {
        connect(&input_, &QSocketNotifier::activated, this, &BrowserConnection::read);
    }

 private:
    /// Also reads what arrives after the request. If the connection was closed with unread data, the browser
    /// could lose the reply.
    void read() {
        std::array<std::uint8_t, 4096> buffer;
        const auto count = stream_.try_read(buffer);
        if (!count && count.error().is_timeout()) return;
        if (!count || *count == 0) return close();
        if (answered_) return;
        head_ += text_of(ByteView(buffer).first(*count));
        const std::size_t end = head_.find("\r\n\r\n");
        if (end == std::string::npos && head_.size() > kMaxHeadSize) return close();
        if (end == std::string::npos) return;
        answered_ = true;
        const std::string reply = callback_.answer(std::string_view(head_).substr(0, end));
        // A new connection's buffer is large enough for the whole reply.
        if (!stream_.try_write(bytes_of(reply))) return close();
        stream_.shut_down_writing();
    }
    void close() {
        input_.setEnabled(false);
        deleteLater();
    }

    BrowserCallback& callback_;
    const base::TcpStream stream_;
    QSocketNotifier input_;
    std::string head_;
    bool answered_ = false;
};

std::expected<std::unique_ptr<BrowserCallback>, base::IoError> BrowserCallback::listen(std::string state) {
    const base::SocketAddress any_port{kThisMachine, 0};
    TRY(auto listener, base::TcpListener::bind(any_port));
    TRY(const auto address, listener.local_address());
    return std::unique_ptr<BrowserCallback>(
        new BrowserCallback(std::move(state), std::move(listener), address.port));
}

BrowserCallback::BrowserCallback(std::string state, base::TcpListener listener, std::uint16_t port)
    : state_(std::move(state)),
      listener_(std::move(listener)),
      port_(port),
      arrivals_(listener_.fd(), QSocketNotifier::Read) {
    code_.start();
    pause_.setSingleShot(true);
    connect(&pause_, &QTimer::timeout, this, [this] { arrivals_.setEnabled(true); });
    connect(&arrivals_, &QSocketNotifier::activated, this, &BrowserCallback::accept);
}

std::string BrowserCallback::address() const { return fmt::format("http://127.0.0.1:{}/cb", port_); }

void BrowserCallback::accept() {
    std::vector<base::TcpListener::Accepted> arrivals;
    bool must_pause = false;
    while (arrivals.size() < kMaxAtOnce && !must_pause) {
        auto arrived = listener_.accept(base::monotonic_now());
        if (!arrived && arrived.error().is_timeout()) break;
        must_pause = !arrived;  // there may be no file descriptors left
        if (arrived) arrivals.push_back(*std::move(arrived));
    }
    const auto own = connections_of_this_user({kThisMachine, port_});
    for (auto& [stream, peer] : arrivals) {
        if (own.contains(listed(peer))) {
            new BrowserConnection(*this, std::move(stream));
        } else {
            must_pause = true;  // another user could keep the window busy with connections
        }
    }
    if (!must_pause) return;
    arrivals_.setEnabled(false);
    pause_.start(kPause);
}

std::string BrowserCallback::answer(std::string_view head) {
    const std::string_view first_line = head.substr(0, head.find("\r\n"));
    const auto words = base::split_whitespace(first_line);
    const std::string_view target = words.size() > 1 ? words[1] : "";
    const std::size_t path_end = std::min(target.find('?'), target.size());
    if (words.empty() || words[0] != "GET" || target.substr(0, path_end) != "/cb" ||
        !has_local_host_header(head))
        return "HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\nConnection: close\r\n\r\n";

    const QUrlQuery query(QString::fromUtf8(target.substr(path_end + (path_end < target.size()))));
    const auto value = [&](const char* key) {
        return query.queryItemValue(key, QUrl::FullyDecoded).toStdString();
    };
    std::string code = value("code");
    if (value("state") != state_ || code.empty()) return page("400 Bad Request", "#c0392b", kNotForUs);
    if (!std::exchange(has_code_, true)) {
        code_.addResult(std::move(code));
        code_.finish();
    }
    return page("200 OK", "#0a7d34", kSignedIn);
}

/// Rejects requests of other websites whose domain name resolves to this computer.
bool BrowserCallback::has_local_host_header(std::string_view head) const {
    const std::string port = fmt::format(":{}", port_);
    for (std::size_t line = head.find("\r\n"); line != std::string_view::npos;) {
        head.remove_prefix(line + 2);
        line = head.find("\r\n");
        const std::string_view header = head.substr(0, line);
        const std::size_t colon = header.find(':');
        if (colon == std::string_view::npos ||
            !base::equals_any_ignoring_case(header.substr(0, colon), {"host"}))
            continue;
        std::string_view host = base::trim(header.substr(colon + 1));
        if (host.ends_with(port)) host.remove_suffix(port.size());
        if (host != "127.0.0.1" && host != "localhost") return false;
    }
    return true;
}

}  // namespace quillomar::app
