#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "canonical/map_entries.h"

namespace quillomar::canonical {

/// Checks a signed document against the schema with this name. Returns the first error.
///
/// Checks only the document itself, not its signature, the clock or stored state. For unknown schemas, only
/// the rules that apply to all documents are checked: valid identifiers, scopes and keys, and fields of the
/// types that their names imply.
Outcome<ZqCborError> validate_phase0_body(std::string_view schema, const ZqCborValue& body);

/// A rule that the fields of a document must follow.
using Rule = std::function<Outcome<ZqCborError>(const MapEntries&)>;
using Rules = std::vector<Rule>;

struct Schema {
    std::string_view name;
    Rules rules;  ///< checked in this order; the first violation is the error
};
using Schemas = std::vector<Schema>;

const Schemas& trust_snapshot_schemas();
const Schemas& enrollment_schemas();  ///< hosts and devices that join an account
const Schemas& decision_schemas();    ///< an account's decisions, their freshness, and revocations
const Schemas& governance_schemas();  ///< who governs an account

}  // namespace quillomar::canonical
