#pragma once

#include <algorithm>
#include <functional>

#include "base/bytes.h"
#include "base/result.h"
#include "client/trust/kept_records.h"

/// What this computer knows about its account's trust, in the file `trust-state-v1.txt`: its controller key,
/// how the key's enrolment stands, and whom it trusts. Each call reads the file afresh. One that can't be
/// read is an error, never an empty state.
namespace quillomar::client {

struct TrustState {
    std::optional<ControllerKeySummary> controller = {};
    Bytes controller_sealed_blob = {};  ///< empty: none
    std::optional<ControllerEnrollmentSummary> enrollment = {};
    std::optional<TrustLatchBundle> latch = {};
    std::vector<std::string> verified_controller_pubkeys = {};

    bool operator==(const TrustState&) const = default;
};

std::expected<TrustState, TrustBridgeErrorInfo> trust_state();

/// Changes the state while no other thread or process can. When the change fails, nothing is stored.
using TrustStateChange = std::function<Outcome<TrustBridgeErrorInfo>(TrustState&)>;
Outcome<TrustBridgeErrorInfo> change_trust_state(const TrustStateChange& change);

/// Copies the file, as it is, to a name beside it that says when its controller key was replaced. Gives the
/// copy's path; nothing when there is no file. Call it from within a change.
std::expected<std::optional<std::string>, TrustBridgeErrorInfo> back_up_trust_state();

/// Moves a state that was read and makes no sense out of the way, so that there can be a new one. Gives its
/// new path; nothing when the state is sound, missing or can't be read now.
std::expected<std::optional<std::string>, TrustBridgeErrorInfo> put_damaged_trust_state_aside();

/// The bytes that exactly 2 * `length` digits spell, white space around them aside.
std::expected<Bytes, TrustBridgeErrorInfo> parse_trust_hex(std::string_view text, std::size_t length);

/// The same for a key or a digest, whose type tells the length.
template <typename Array>
std::expected<Array, TrustBridgeErrorInfo> parse_trust_array(std::string_view text) {
    Array array;
    TRY(const Bytes bytes, parse_trust_hex(text, array.size()));
    std::ranges::copy(bytes, array.begin());
    return array;
}
template <typename Array>
std::expected<std::vector<Array>, TrustBridgeErrorInfo> parse_trust_arrays(
    const std::vector<std::string>& texts) {
    std::vector<Array> arrays;
    for (const std::string& text : texts) {
        TRY(arrays.emplace_back(), parse_trust_array<Array>(text));
    }
    return arrays;
}

}  // namespace quillomar::client
