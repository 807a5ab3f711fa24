/*
 * Checks identifiers and the scopes that contain them. A scope is read as the prefix, a tag byte
 * and two strings that each follow a 16-bit length. The tag decides how the namespace is checked,
 * while the identifier goes through validate_identifier in both cases.
 */
#include "canonical/identifiers.h"

#include "base/utf8.h"

namespace quillomar::canonical {
namespace {

using namespace std::string_view_literals;

constexpr std::size_t kMaxIdentifierLen = 16384;
constexpr std::string_view kScopePrefix = "ZQ-scope-v1";
// The prefix takes 11 bytes, the tag 1 and the two lengths 2 each: 11 + 1 + 2 + 2 = 16.
constexpr std::size_t kMinScopeLen = 16;
constexpr std::uint8_t kNamedScope = 1;
constexpr std::uint8_t kShardScope = 2;

}  // namespace

Outcome<ZqCborError> validate_identifier(std::string_view text) {
    // The sv suffix keeps the leading NUL in the set; as a C string the set would be empty.
    bool separates = text.find_first_of("\0\x1F:|"sv) != std::string_view::npos;
    if (text.empty() || text.size() > kMaxIdentifierLen || separates) {
        return fail(ZqCborError::InvalidIdentifierBytes);
    }
    return {};
}

bool is_derived_host_id(std::string_view text) {
    return text.size() == 32 && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

Outcome<ZqCborError> validate_scope(ByteView scope) {
    if (scope.size() < kMinScopeLen || !text_of(scope).starts_with(kScopePrefix)) {
        return fail(ZqCborError::InvalidScope);
    }
    base::ByteReader reader(scope.subspan(kScopePrefix.size()));
    std::uint8_t tag = reader.u8();
    if (tag != kNamedScope && tag != kShardScope) return fail(ZqCborError::UnknownNamespaceTag);
    ByteView name_space = reader.take(reader.u16());
    ByteView identifier = reader.take(reader.u16());
    // Rejects both leftover bytes and lengths that run past the end.
    if (!reader.finished()) return fail(ZqCborError::InvalidScope);
    if (!base::is_utf8(name_space) || !base::is_utf8(identifier)) return fail(ZqCborError::InvalidUtf8);

    if (tag == kNamedScope) {
        TRY_DO(validate_identifier(text_of(name_space)));
    } else if (!name_space.empty() && text_of(name_space) != "ZQ-PER-SHARD") {
        return fail(ZqCborError::InvalidScope);
    }
    return validate_identifier(text_of(identifier));
}

}  // namespace quillomar::canonical
