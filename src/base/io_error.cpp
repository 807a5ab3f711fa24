#include "base/io_error.h"

#include <fmt/format.h>

#include <cerrno>
#include <cstring>
#include <iterator>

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

/// By kind.
constexpr std::string_view kDescriptions[] = {"entity not found",
                                              "permission denied",
                                              "connection refused",
                                              "connection reset",
                                              "host unreachable",
                                              "network unreachable",
                                              "connection aborted",
                                              "not connected",
                                              "address in use",
                                              "address not available",
                                              "network down",
                                              "broken pipe",
                                              "entity already exists",
                                              "operation would block",
                                              "not a directory",
                                              "is a directory",
                                              "directory not empty",
                                              "read-only filesystem or storage medium",
                                              "filesystem loop or indirection limit (e.g. symlink loop)",
                                              "stale network file handle",
                                              "invalid input parameter",
                                              "invalid data",
                                              "timed out",
                                              "write zero",
                                              "no storage space",
                                              "seek on unseekable file",
                                              "quota exceeded",
                                              "file too large",
                                              "resource busy",
                                              "executable file busy",
                                              "deadlock",
                                              "cross-device link or rename",
                                              "too many links",
                                              "invalid filename",
                                              "argument list too long",
                                              "operation interrupted",
                                              "unsupported",
                                              "unexpected end of file",
                                              "out of memory",
                                              "in progress",
                                              "too many open files",
                                              "other error",
                                              "uncategorized error"};
static_assert(std::size(kDescriptions) == static_cast<std::size_t>(IoErrorKind::Uncategorized) + 1);

}  // namespace

std::string_view description(IoErrorKind kind) { return kDescriptions[static_cast<std::size_t>(kind)]; }

IoError IoError::os(int code) { return {Form::Os, kind_of(code), code, std::strerror(code)}; }
IoError IoError::last() { return os(errno); }
IoError IoError::custom(IoErrorKind kind, std::string text) {
    return {Form::Custom, kind, 0, std::move(text)};
}
IoError IoError::fixed(IoErrorKind kind, std::string_view text) {
    return {Form::Fixed, kind, 0, std::string(text)};
}
IoError IoError::bare(IoErrorKind kind) { return {Form::Bare, kind, 0, std::string(debug_enum_name(kind))}; }

std::string IoError::message() const {
    return form_ == Form::Os ? fmt::format("{} (os error {})", text_, code_) : text_;
}

std::string IoError::debug_form() const {
    std::string kind(debug_enum_name(kind_));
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
