#pragma once

#include <string>
#include <string_view>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::base {

/// The kinds of input/output errors, independent of the platform.
enum class IoErrorKind {
    NotFound,
    PermissionDenied,
    ConnectionRefused,
    ConnectionReset,
    HostUnreachable,
    NetworkUnreachable,
    ConnectionAborted,
    NotConnected,
    AddrInUse,
    AddrNotAvailable,
    NetworkDown,
    BrokenPipe,
    AlreadyExists,
    WouldBlock,
    NotADirectory,
    IsADirectory,
    DirectoryNotEmpty,
    ReadOnlyFilesystem,
    FilesystemLoop,
    StaleNetworkFileHandle,
    InvalidInput,
    InvalidData,
    TimedOut,
    WriteZero,
    StorageFull,
    NotSeekable,
    QuotaExceeded,
    FileTooLarge,
    ResourceBusy,
    ExecutableFileBusy,
    Deadlock,
    CrossesDevices,
    TooManyLinks,
    InvalidFilename,
    ArgumentListTooLong,
    Interrupted,
    Unsupported,
    UnexpectedEof,
    OutOfMemory,
    InProgress,
    TooManyOpenFiles,
    Other,
    Uncategorized,
};

/// The error of a system call, or an error of our own in the same form.
class IoError {
 public:
    /// Creates an error from an errno value.
    static IoError os(int code);
    /// Creates an error from the current errno.
    static IoError last();
    /// Creates an error with a message. Its debug form is `Custom { kind: ..., error: "..." }`.
    static IoError custom(IoErrorKind kind, std::string text);
    /// Creates an error with a constant message. Its debug form is `Error { kind: ..., message: "..." }`.
    static IoError fixed(IoErrorKind kind, std::string_view text);
    /// Creates an error without a message. Its debug form is `Kind(TimedOut)`.
    static IoError bare(IoErrorKind kind);

    IoErrorKind kind() const { return kind_; }
    /// Returns the errno value, or 0 if the error isn't from the system.
    int code() const { return code_; }
    /// Returns true if no data arrived in time, but nothing failed.
    bool is_timeout() const { return kind_ == IoErrorKind::TimedOut || kind_ == IoErrorKind::WouldBlock; }
    /// Returns true if this computer can't send to the peer at the moment: it has no route, for example while
    /// changing networks, or its firewall blocks the packet, for example while a VPN reconnects.
    bool is_unreachable() const;
    /// Returns a message for users, such as `No such file or directory (os error 2)`.
    std::string message() const;
    std::string debug_form() const;
    bool operator==(const IoError&) const = default;

 private:
    enum class Form { Os, Custom, Fixed, Bare };
    IoError(Form form, IoErrorKind kind, int code, std::string text)
        : form_(form), kind_(kind), code_(code), text_(std::move(text)) {}

    Form form_;
    IoErrorKind kind_;
    int code_;
    std::string text_;
};

}  // namespace quillomar::base
