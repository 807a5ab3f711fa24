#include "app/core/common/client_library.h"

#include <dlfcn.h>

#include <QFile>

#include <atomic>
#include <map>

#include "base/guarded.h"
#include "base/make_leaked.h"
#include "client/bridge/calls.h"

namespace quillomar::app {
namespace {

/// Callbacks for pending answers, by port. Answers may arrive until the process exits.
using PendingCalls = std::map<std::int64_t, std::function<void(ByteView)>>;
auto& pending_calls = base::make_leaked<base::Guarded<PendingCalls>>();

void deliver_answer(std::int64_t port, const std::uint8_t* answer, std::size_t length) {
    const auto on_answer = pending_calls.change([port](PendingCalls& all) { return all.extract(port); });
    if (on_answer) on_answer.mapped()({answer, length});
}

void show_error(const std::function<void(ByteView)>& on_answer, const QString& why) {
    constexpr char kFailed = 1;  // first byte of an answer, see QuillomarPoster
    const QByteArray text = kFailed + why.toUtf8();
    on_answer({reinterpret_cast<const std::uint8_t*>(text.data()), static_cast<std::size_t>(text.size())});
}

template <typename Function>
bool find(void* library, const char* name, Function*& function) {
    function = reinterpret_cast<Function*>(::dlsym(library, name));
    return function != nullptr;
}

}  // namespace

struct ClientLibrary::Functions {
    decltype(quillomar_call)* call = nullptr;
    decltype(quillomar_call_sync)* call_sync = nullptr;
    decltype(quillomar_free)* free = nullptr;
    FrameLending lending;
};

const std::expected<ClientLibrary::Functions, QString>& ClientLibrary::functions() const {
    static const auto opened = [this]() -> std::expected<Functions, QString> {
        void* const library = ::dlopen(QFile::encodeName(path_).constData(), RTLD_NOW | RTLD_LOCAL);
        if (!library) return fail(QString::fromLocal8Bit(::dlerror()));
        Functions found;
        decltype(quillomar_interface_hash)* hash = nullptr;
        decltype(quillomar_set_poster)* set_poster = nullptr;
        if (!find(library, "quillomar_call", found.call) || !find(library, "quillomar_free", found.free) ||
            !find(library, "quillomar_call_sync", found.call_sync) ||
            !find(library, "quillomar_interface_hash", hash) ||
            !find(library, "quillomar_set_poster", set_poster)) {
            return fail(QString::fromLocal8Bit(::dlerror()));
        }
        const std::int32_t theirs = hash(), ours = bridge::interface_hash();
        if (theirs != ours) {
            return fail(QStringLiteral("The app (%1) and its client library (%2) are out of sync: they were "
                                       "built with different calls.")
                            .arg(ours)
                            .arg(theirs));
        }
        set_poster(deliver_answer);
        if (!find(library, "quillomar_frame_acquire", found.lending.acquire) ||
            !find(library, "quillomar_frame_release", found.lending.release))
            found.lending = {};
        return found;
    }();
    return opened;
}

void ClientLibrary::make(std::int32_t function, bool sync, crypto::SecretBuffer arguments,
                         AnswerCallback on_answer) {
    const auto& library = functions();
    if (!library) return show_error(on_answer, library.error());
    if (sync) {
        std::size_t length = 0;
        std::uint8_t* const answer =
            library->call_sync(function, arguments.data(), arguments.size(), &length);
        on_answer({answer, length});
        library->free(answer, length);
        return;
    }
    static std::atomic<std::int64_t> last_port = 0;
    const std::int64_t port = ++last_port;
    pending_calls.change([&](PendingCalls& all) { all.emplace(port, std::move(on_answer)); });
    library->call(function, port, arguments.data(), arguments.size());
}

FrameLending ClientLibrary::frame_lending() {
    const auto& library = functions();
    return library ? library->lending : FrameLending();
}

QString client_library_path(const QString& program) {
    QString folder = program;
    for (int i = 0; i < 2; ++i) {
        const qsizetype slash = folder.lastIndexOf(u'/');
        if (slash > 0) folder.truncate(slash);
    }
    return folder + QStringLiteral("/Frameworks/quillomar_client_ui.framework/quillomar_client_ui");
}

}  // namespace quillomar::app
