#pragma once

#include <functional>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "canonical/map_entries.h"

namespace quillomar::canonical {

/// Checks a signed document against the schema with this name; the first thing that is wrong is the error.
///
/// Only the document itself counts: no signature, clock or stored state. A schema that isn't known here asks
/// for no more than all documents keep: sound identifiers, scopes and keys, and fields of the kind that their
/// names call for.
Outcome<ZqCborError> validate_phase0_body(std::string_view schema, const ZqCborValue& body);

/// One thing that the fields of a document must keep.
using Rule = std::function<Outcome<ZqCborError>(const MapEntries&)>;
using Rules = std::vector<Rule>;

struct Schema {
    std::string_view name;
    Rules rules;  ///< the first that is broken gives the error
};
using Schemas = std::vector<Schema>;

const Schemas& trust_snapshot_schemas();
const Schemas& enrollment_schemas();  ///< hosts and devices that join an account
const Schemas& decision_schemas();    ///< what an account decided, how fresh that is and what it revoked
const Schemas& governance_schemas();  ///< who governs an account

}  // namespace quillomar::canonical
