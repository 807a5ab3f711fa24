#pragma once

#include <QFuture>
#include <expected>
#include <string>

namespace quillomar::app {

/// Whatever keeps passkeys on this platform and asks the person for them. This one stands for a platform that
/// has none.
class PasskeyChannel {
 public:
    struct Error {
        std::string code;  ///< "cancelled", "no_credential", "missing_plugin" …
        std::string details = {};
    };
    /// What the platform gives back, as JSON.
    using Answer = std::expected<std::string, Error>;

    virtual ~PasskeyChannel() = default;

    /// Both take the options of the account service as JSON.
    virtual QFuture<Answer> get_credential(const std::string& /*request_json*/) { return nobody(); }
    virtual QFuture<Answer> create_credential(const std::string& /*request_json*/) { return nobody(); }
    /// Closes the prompt.
    virtual void cancel() {}

 private:
    static QFuture<Answer> nobody() {
        return QtFuture::makeReadyFuture(Answer(std::unexpected(Error{"missing_plugin"})));
    }
};

}  // namespace quillomar::app
