#include "base/io_error.h"

#include <fmt/format.h>

#include <cerrno>
#include <cstring>

namespace quillomar::base {
namespace {

IoErrorKind kind_of(int code) {
    switch (code) {
        case ENOENT: return IoErrorKind::NotFound;
        case EPERM:
        case EACCES: return IoErrorKind::PermissionDenied;
        case ECONNREFUSED: return IoErrorKind::ConnectionRefused;
        case ECONNRESET: return IoErrorKind::ConnectionReset;
        case EHOSTUNREACH: return IoErrorKind::HostUnreachable;
        case ENETUNREACH: return IoErrorKind::NetworkUnreachable;
        case ECONNABORTED: return IoErrorKind::ConnectionAborted;
        case ENOTCONN: return IoErrorKind::NotConnected;
        case EADDRINUSE: return IoErrorKind::AddrInUse;
        case EADDRNOTAVAIL: return IoErrorKind::AddrNotAvailable;
        case ENETDOWN: return IoErrorKind::NetworkDown;
        case EPIPE: return IoErrorKind::BrokenPipe;
        case EEXIST: return IoErrorKind::AlreadyExists;
        case EAGAIN: return IoErrorKind::WouldBlock;
        case ENOTDIR: return IoErrorKind::NotADirectory;
        case EISDIR: return IoErrorKind::IsADirectory;
        case ENOTEMPTY: return IoErrorKind::DirectoryNotEmpty;
        case EROFS: return IoErrorKind::ReadOnlyFilesystem;
        case ESTALE: return IoErrorKind::StaleNetworkFileHandle;
        case EINVAL: return IoErrorKind::InvalidInput;
        case ETIMEDOUT: return IoErrorKind::TimedOut;
        case ENOSPC: return IoErrorKind::StorageFull;
        case ESPIPE: return IoErrorKind::NotSeekable;
        case EDQUOT: return IoErrorKind::QuotaExceeded;
        case EFBIG: return IoErrorKind::FileTooLarge;
        case EBUSY: return IoErrorKind::ResourceBusy;
        case ETXTBSY: return IoErrorKind::ExecutableFileBusy;
        case EDEADLK: return IoErrorKind::Deadlock;
        case EXDEV: return IoErrorKind::CrossesDevices;
        case EMLINK: return IoErrorKind::TooManyLinks;
        case ENAMETOOLONG: return IoErrorKind::InvalidFilename;
        case E2BIG: return IoErrorKind::ArgumentListTooLong;
        case EINTR: return IoErrorKind::Interrupted;
        case ENOSYS: return IoErrorKind::Unsupported;
        case ENOMEM: return IoErrorKind::OutOfMemory;
        case ELOOP: return IoErrorKind::FilesystemLoop;
        case EINPROGRESS: return IoErrorKind::InProgress;
        case EMFILE:
        case ENFILE: return IoErrorKind::TooManyOpenFiles;
        default: return IoErrorKind::Uncategorized;
    }
}

}  // namespace

IoError IoError::os(int code) { return {Form::Os, kind_of(code), code, std::strerror(code)}; }
IoError IoError::last() { return os(errno); }
IoError IoError::custom(IoErrorKind kind, std::string text) {
    return {Form::Custom, kind, 0, std::move(text)};
}
IoError IoError::fixed(IoErrorKind kind, std::string_view text) {
    return {Form::Fixed, kind, 0, std::string(text)};
}
IoError IoError::bare(IoErrorKind kind) {
    return {Form::Bare, kind, 0, std::string(base::enumerator_name(kind))};
}

bool IoError::is_unreachable() const {
    return kind_ == IoErrorKind::NetworkUnreachable || kind_ == IoErrorKind::HostUnreachable ||
           kind_ == IoErrorKind::NetworkDown || kind_ == IoErrorKind::AddrNotAvailable ||
           kind_ == IoErrorKind::PermissionDenied;
}

std::string IoError::message() const {
    return form_ == Form::Os ? fmt::format("{} (os error {})", text_, code_) : text_;
}

std::string IoError::debug_form() const {
    std::string kind(base::enumerator_name(kind_));
    switch (form_) {
        case Form::Os:
            return fmt::format("Os {{ code: {}, kind: {}, message: {} }}", code_, kind, debug_text(text_));
        case Form::Custom: return fmt::format("Custom {{ kind: {}, error: {} }}", kind, debug_text(text_));
        case Form::Fixed: return fmt::format("Error {{ kind: {}, message: {} }}", kind, debug_text(text_));
        case Form::Bare: return fmt::format("Kind({})", kind);
    }
    return kind;
}

}  // namespace quillomar::base
