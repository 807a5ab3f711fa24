/*
 * Builds the checks that schemas are made of. Each factory returns a closure that holds the names
 * and limits it was given and checks them against a document's fields when called. Names are kept
 * as string views, so the text behind them must live as long as the rule, as literals do. The
 * typed getters make a missing field and one of another type look the same, so rules built on them
 * report one error for both.
 */
#include "canonical/rules.h"

#include <algorithm>
#include <set>
#include <span>

#include "canonical/identifiers.h"
#include "canonical/public_key.h"

namespace quillomar::canonical::rules {
namespace {

using enum ZqCborError;

constexpr std::size_t kDigestLen = 32;

Outcome<ZqCborError> require(bool kept, ZqCborError error) {
    if (!kept) return fail(error);
    return {};
}

using NameList = std::span<const std::string_view>;

bool contains(NameList names, std::string_view name) { return std::ranges::find(names, name) != names.end(); }

bool ends_in(std::string_view name, NameList endings) {
    return std::ranges::any_of(endings, [&](std::string_view end) { return name.ends_with(end); });
}

// Both overloads return a view into the argument, which must outlive it. They let unique_members
// keep strings and byte strings in the same kind of set.
std::string_view view_of(const std::string& text) { return text; }
std::string_view view_of(const Bytes& bytes) { return text_of(bytes); }

}  // namespace

// Reports an unknown key before a missing one: if only x is required and only y is present, the
// error is UnknownField. An empty map is MissingRequiredField even if nothing is required.
Rule keys(const Names& required, const Names& optional) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        if (fields.all().empty()) return fail(MissingRequiredField);
        for (const ZqCborValue::Entry& entry : fields.all()) {
            const auto& key = *entry.key.as<std::string>();
            if (!contains(required, key) && !contains(optional, key)) return fail(UnknownField);
        }
        return require(std::all_of(required.begin(), required.end(),
                                   [&](std::string_view name) { return fields.field(name) != nullptr; }),
                       MissingRequiredField);
    };
}

// Derives the expected type from the name alone; the first matching test wins, and a name that
// fits no list must be text. For example, controller_pubkey_digests ends in _digests and must be
// an array, while root_pubkey_digest ends in _digest and must be a byte string. The name of a new
// field therefore has to suit its type.
Outcome<ZqCborError> check_kind(std::string_view name, const ZqCborValue& value) {
    static constexpr std::string_view kNumbers[] = {"epoch", "version"};
    static constexpr std::string_view kNumberEndings[] = {"_ms",      "_seq",   "_generation", "_epoch",
                                                          "_version", "_count", "_index",      "_threshold",
                                                          "_floor",   "_value"};
    static constexpr std::string_view kTruths[] = {"online_scoped_add", "online_scoped_expand",
                                                   "online_scoped_remove", "has_pending_decision"};
    static constexpr std::string_view kByteStrings[] = {"canonical_scope_bytes", "channel_binding"};
    static constexpr std::string_view kByteEndings[] = {"_digest", "_hash",  "_sha256",
                                                        "_pubkey", "_scope", "_nonce"};
    static constexpr std::string_view kArrays[] = {"controllers", "device_grants", "governance_controllers",
                                                   "controller_pubkeys", "revoked_controller_pubkeys"};
    static constexpr std::string_view kArrayEndings[] = {"_digests",     "_additions", "_keys",
                                                         "_credentials", "_floors",    "_accounts"};

    // The name of acl_scope looks like that of a byte string, but it is a string.
    if (name == "acl_scope") return require(value.as<std::string>(), WrongType);
    // The result of as<bool>() is a pointer, so a field that holds false passes as well.
    if (contains(kTruths, name)) return require(value.as<bool>(), WrongType);
    if (contains(kNumbers, name) || ends_in(name, kNumberEndings)) {
        return require(value.as<std::uint64_t>(), WrongType);
    }
    if (contains(kByteStrings, name) || ends_in(name, kByteEndings)) {
        return require(value.as<Bytes>(), WrongType);
    }
    // Here _by_account may stand anywhere in the name, as in floors_by_account_id. The endings
    // above are tested first, so x_by_account_hash would still mean a byte string.
    if (contains(kArrays, name) || ends_in(name, kArrayEndings) || name.find("_by_account") != name.npos) {
        return require(value.as<ZqCborValue::Array>(), WrongType);
    }
    return require(value.as<std::string>(), WrongType);
}

// A number given as text, such as "8", is reported as missing too, because uint_field is empty for
// it.
Rule numbers(const Names& names) {
    return [=](const MapEntries& fields) {
        bool all = std::all_of(names.begin(), names.end(),
                               [&](std::string_view name) { return fields.uint_field(name).has_value(); });
        return require(all, MissingRequiredField);
    };
}

Rule kinds(const Names& names) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        for (std::string_view name : names) {
            const ZqCborValue* value = fields.field(name);
            if (!value) return fail(WrongType);
            TRY_DO(check_kind(name, *value));
        }
        return {};
    };
}

Rule one_of(std::string_view name, const Names& values, ZqCborError error) {
    return [=](const MapEntries& fields) {
        const std::string* text = fields.text_field(name);
        return require(text && contains(values, *text), error);
    };
}

Rule non_empty_text(std::string_view name) {
    return [=](const MapEntries& fields) {
        const std::string* text = fields.text_field(name);
        return require(text && !text->empty(), WrongType);
    };
}

Rule identifier(std::string_view name) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const std::string* text = fields.text_field(name);
        if (!text) return fail(WrongType);
        return validate_identifier(*text);
    };
}

Rule derived_host_id(std::string_view name) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const std::string* text = fields.text_field(name);
        if (!text) return fail(WrongType);
        return require(is_derived_host_id(*text), InvalidIdentifierBytes);
    };
}

Rule public_key(std::string_view name) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const Bytes* key = fields.bytes_field(name);
        if (!key) return fail(WrongType);
        return validate_canonical_pubkey(*key);
    };
}

// A missing field or one of another type passes here; validate_phase0_body checks the types with
// check_kind later on.
Rule public_key_if_bytes(std::string_view name) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const Bytes* key = fields.bytes_field(name);
        if (!key) return {};
        return validate_canonical_pubkey(*key);
    };
}

Rule scope(std::string_view name) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const Bytes* scope = fields.bytes_field(name);
        if (!scope) return fail(WrongType);
        return validate_scope(*scope);
    };
}

// The parameter covers a missing field and one of another type. A byte string of the wrong length
// is WrongType whatever was passed.
Rule digest(std::string_view name, ZqCborError error_if_not_bytes) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const Bytes* digest = fields.bytes_field(name);
        if (!digest) return fail(error_if_not_bytes);
        return require(digest->size() == kDigestLen, WrongType);
    };
}

Rule digest_if_bytes(std::string_view name) {
    return [=](const MapEntries& fields) {
        const Bytes* digest = fields.bytes_field(name);
        return require(!digest || digest->size() == kDigestLen, WrongType);
    };
}

// Both limits are allowed: with 1 and 3, the numbers 1 to 3 pass, and 0 and 4 fail.
Rule in_range(std::string_view name, std::uint64_t min, std::uint64_t max, ZqCborError error) {
    return [=](const MapEntries& fields) {
        auto number = fields.uint_field(name);
        return require(number && *number >= min && *number <= max, error);
    };
}

// Equal numbers are a violation here, but pass in not_below. The values are compared and not
// subtracted, since an unsigned 3 - 5 would wrap to a huge number.
Rule below(std::string_view lesser, std::string_view greater, ZqCborError error) {
    return [=](const MapEntries& fields) {
        auto low = fields.uint_field(lesser);
        auto high = fields.uint_field(greater);
        return require(low && high && *low < *high, error);
    };
}

Rule not_below(std::string_view name, std::string_view floor, ZqCborError error) {
    return [=](const MapEntries& fields) {
        auto number = fields.uint_field(name);
        auto min = fields.uint_field(floor);
        return require(number && min && *number >= *min, error);
    };
}

// With three items the threshold may be 1, 2 or 3. An empty array fails for every threshold, since
// none is both at least 1 and at most 0.
Rule quorum(std::string_view name, std::string_view array, ZqCborError error) {
    return [=](const MapEntries& fields) {
        auto threshold = fields.uint_field(name);
        const auto* items = fields.array_field(array);
        return require(threshold && items && *threshold >= 1 && *threshold <= items->size(), error);
    };
}

Rule sorted_unique_digests(std::string_view name) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const auto* items = fields.array_field(name);
        if (!items || items->empty()) return fail(MissingRequiredField);
        // All items must be known to be byte strings before the search below, whose comparison
        // dereferences them unchecked.
        for (const ZqCborValue& item : *items) {
            const Bytes* digest = item.as<Bytes>();
            if (!digest || digest->size() != kDigestLen) return fail(WrongType);
        }
        // Looks for a neighbour that isn't strictly greater, which finds wrong order and
        // duplicates in one pass: 11, 22 passes, but 22, 11 and 11, 11 don't. Comparing neighbours
        // is enough, because a strictly ascending list can't repeat a value. Both violations give
        // SemanticDuplicate.
        auto unsorted =
            std::adjacent_find(items->begin(), items->end(), [](const auto& before, const auto& after) {
                return *before.template as<Bytes>() >= *after.template as<Bytes>();
            });
        return require(unsorted == items->end(), SemanticDuplicate);
    };
}

template <typename Kind>
Rule unique_members(std::string_view array, std::string_view member) {
    return [=](const MapEntries& fields) -> Outcome<ZqCborError> {
        const auto* items = fields.array_field(array);
        // The pointer is also null for a field of another type, so that passes here too.
        if (!items) return {};
        // The set holds views into the document instead of copies, which works because the
        // document outlives the call.
        std::set<std::string_view> seen;
        for (const ZqCborValue& item : *items) {
            TRY(MapEntries inner, as_map_entries(item));
            const ZqCborValue* value = inner.field(member);
            const Kind* name = value ? value->as<Kind>() : nullptr;
            if (!name) return fail(WrongType);
            if (!seen.insert(view_of(*name)).second) return fail(SemanticDuplicate);
        }
        return {};
    };
}
// The template is defined in this file, so other files can link only against the kinds
// instantiated here. Another kind needs a line here and an overload of view_of.
template Rule unique_members<std::string>(std::string_view, std::string_view);
template Rule unique_members<Bytes>(std::string_view, std::string_view);

}  // namespace quillomar::canonical::rules
