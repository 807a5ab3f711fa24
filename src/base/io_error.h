#pragma once

#include <string>
#include <string_view>
#include <variant>

#include "base/debug_form.h"

namespace quillomar::base {

/// The platform-neutral kinds of input/output errors.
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
DEBUG_ENUM(IoErrorKind, NotFound, PermissionDenied, ConnectionRefused, ConnectionReset, HostUnreachable,
           NetworkUnreachable, ConnectionAborted, NotConnected, AddrInUse, AddrNotAvailable, NetworkDown,
           BrokenPipe, AlreadyExists, WouldBlock, NotADirectory, IsADirectory, DirectoryNotEmpty,
           ReadOnlyFilesystem, FilesystemLoop, StaleNetworkFileHandle, InvalidInput, InvalidData, TimedOut,
           WriteZero, StorageFull, NotSeekable, QuotaExceeded, FileTooLarge, ResourceBusy, ExecutableFileBusy,
           Deadlock, CrossesDevices, TooManyLinks, InvalidFilename, ArgumentListTooLong, Interrupted,
           Unsupported, UnexpectedEof, OutOfMemory, InProgress, TooManyOpenFiles, Other, Uncategorized)

/// A failed call to the system, or a failure of our own that is told like one.
class IoError {
 public:
    /// The error of a system call. `code` is an errno value.
    static IoError os(int code);
    /// The error that errno holds now.
    static IoError last();
    /// A failure with a text made for it; printed as `Custom { kind: ..., error: "..." }`.
    static IoError custom(IoErrorKind kind, std::string text);
    /// A failure with a fixed text; printed as `Error { kind: ..., message: "..." }`.
    static IoError fixed(IoErrorKind kind, std::string_view text);
    /// A kind alone; printed as `Kind(TimedOut)`.
    static IoError bare(IoErrorKind kind);

    IoErrorKind kind() const { return kind_; }
    /// The errno value, 0 for an error that is not the system's.
    int code() const { return code_; }
    /// Nothing is wrong, but nothing came in time either.
    bool is_timeout() const { return kind_ == IoErrorKind::TimedOut || kind_ == IoErrorKind::WouldBlock; }
    /// This computer has no way to the peer now. It may come back, as when a computer changes networks.
    bool is_unreachable() const;
    /// For a reader: `No such file or directory (os error 2)`, or the text alone.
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
