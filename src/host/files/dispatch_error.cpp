#include "host/files/dispatch_error.h"

#include <fmt/format.h>

namespace quillomar::host {
namespace {

using namespace file_dispatch_error;

struct Code {
    std::string_view operator()(const PermissionDenied&) const { return kPermissionDenied; }
    std::string_view operator()(const UnsafePathComponent&) const { return "path_denied"; }
    std::string_view operator()(const EmptySanitizedName&) const { return "path_denied"; }
    std::string_view operator()(const UnsafeFileName&) const { return "path_denied"; }
    std::string_view operator()(const SymlinkDenied&) const { return "path_denied"; }
    std::string_view operator()(const TooLarge&) const { return "quota"; }
    std::string_view operator()(const auto&) const { return ""; }
};

}  // namespace

FileRefusal refusal(std::string_view step, const FileDispatchError& error) {
    return {fmt::format("{}: {}", step, base::debug(error)), std::visit(Code{}, error)};
}

}  // namespace quillomar::host
