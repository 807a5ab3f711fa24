#pragma once

#include "base/debug_form.h"

namespace quillomar::canonical {

/// The reasons why a signed document is invalid: its encoding, its fields, or their combination.
enum class ZqCborError : std::uint8_t {
    BodyTooLarge,
    DepthLimitExceeded,
    MapEntryLimitExceeded,
    ArrayEntryLimitExceeded,
    StringLengthLimitExceeded,
    IndefiniteLength,
    CborTagForbidden,
    FloatOrSimpleForbidden,
    NonShortestEncoding,
    NegativeWhereUintRequired,
    MapKeyOutOfOrder,
    DuplicateMapKey,
    NonTextSchemaKey,
    UnknownField,
    MissingRequiredField,
    WrongType,
    NullOptionalField,
    InvalidUtf8,
    InvalidIdentifierBytes,
    UnknownNamespaceTag,
    InvalidScope,
    InvalidPubkeyEncoding,
    NonCanonicalEd25519Point,
    SmallOrderEd25519Point,
    SemanticDuplicate,
    InvalidSegmentShape,
    StaleDecisionCounter,
    HighWaterRollback,
    HighWaterOverAge,
    RevokeFloorUnavailable,
    ArtifactHashInjection,
    RootTransitionRollback,
};

}  // namespace quillomar::canonical
