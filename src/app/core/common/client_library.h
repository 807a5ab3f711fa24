#pragma once

#include "app/core/common/library.h"

namespace quillomar::app {

/// `quillomar_client_ui`, the client library in the app's bundle. It is opened at the first call, since that
/// takes longer than the app's first picture may. Without it, or with one that was built for other calls,
/// each call fails and says why.
class ClientLibrary : public Library {
 public:
    explicit ClientLibrary(QString path) : path_(std::move(path)) {}

    FrameLending frame_lending() override;

 protected:
    void make(std::int32_t function, bool sync, crypto::SecretBuffer arguments, TakeAnswer take) override;

 private:
    struct Functions;
    const std::expected<Functions, QString>& functions() const;

    const QString path_;
};

/// Where the library lies for the program at this path: in the Frameworks folder of the same bundle.
QString client_library_path(const QString& program);

}  // namespace quillomar::app
