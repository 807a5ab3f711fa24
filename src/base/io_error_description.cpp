#include "base/io_error_description.h"

#include <iterator>

namespace quillomar::base {
namespace {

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

}  // namespace quillomar::base
