#pragma once

#include <QFuture>
#include <expected>
#include <string>

namespace quillomar::app {

/// Interface to the platform's passkey manager, which also asks the user. This implementation is for
/// platforms that don't have one.
class PasskeyChannel {
 public:
    struct Error {
        std::string code;  ///< "cancelled", "no_credential", "missing_plugin" …
        std::string details = {};
    };
    /// The platform's answer, as JSON.
    using Answer = std::expected<std::string, Error>;

    virtual ~PasskeyChannel() = default;

    /// Both functions take the account service's options as JSON.
    virtual QFuture<Answer> get_credential(const std::string& /*request_json*/) { return unavailable(); }
    virtual QFuture<Answer> create_credential(const std::string& /*request_json*/) { return unavailable(); }
    /// Closes the platform's dialog.
    virtual void cancel() {}

 private:
    static QFuture<Answer> unavailable() {
        return QtFuture::makeReadyFuture(Answer(std::unexpected(Error{"missing_plugin"})));
    }
};

}  // namespace quillomar::app
