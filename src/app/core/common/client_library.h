#pragma once

#include "app/core/common/library.h"

namespace quillomar::app {

/// Loads `quillomar_client_ui`, the client library in the app's bundle. It is loaded by the first call,
/// because loading takes longer than the app's first screen may take. If it is missing or was built for a
/// different set of calls, each call returns an error message about that.
class ClientLibrary : public Library {
 public:
    explicit ClientLibrary(QString path) : path_(std::move(path)) {}

    FrameLending frame_lending() override;

 protected:
    void make(std::int32_t function, bool sync, crypto::SecretBuffer arguments,
              AnswerCallback on_answer) override;

 private:
    struct Functions;
    const std::expected<Functions, QString>& functions() const;

    const QString path_;
};

/// Returns the path of the library for the program at `program`: the Frameworks folder of the same bundle.
QString client_library_path(const QString& program);

}  // namespace quillomar::app
