#include "client/connect/fed_pins.h"

#include <algorithm>

#include "base/guarded.h"
#include "base/hex.h"
#include "base/json_part.h"
#include "base/make_leaked.h"
#include "protocol/relay/relay_fields.h"

namespace quillomar::client {
namespace {

constexpr std::size_t kMaxPins = 10'000;
constexpr std::size_t kMaxOtherIdentities = 7;
constexpr std::uint64_t kFileVersion = 3;
constexpr std::uint64_t kFormerVersion = 2;  // contains only one identity

// Stored data depends on these constants, so they must never change.
constexpr std::string_view kSignedLabel = "quillomar/fed-pin-key/1";
constexpr std::string_view kKeySalt = "quillomar/fed-pin/v1";
constexpr std::string_view kIdentitySalt = "quillomar/fed-pins/identity/v1";
constexpr std::string_view kPinLabel = "quillomar/fed-rec/v1";

struct FedExpectationDiskRecord {
    bool federated = false;
    std::uint64_t last_seen_us = 0;
    std::string mac;
    JSON_RECORD(FedExpectationDiskRecord, federated, last_seen_us, mac)
};
using Partition = std::map<std::string, FedExpectationDiskRecord>;

/// The pins of another identity, which are kept unchanged.
struct AnyPartition {
    std::variant<base::JsonValue, Partition> form;
    JSON_FORMS(AnyPartition, form)
};
struct FedExpectationStore {
    std::uint64_t version = kFileVersion;
    std::optional<Partition> hosts;
    std::optional<std::map<std::string, AnyPartition>> identities;
    JSON_RECORD(FedExpectationStore, version, hosts, identities)
};

std::string keyed_hash(ByteView key, ByteView message) {
    return base::to_hex(crypto::default_suite().hkdf_extract(key, message).view());
}

std::string mac_of(const crypto::Secret32& key, const std::string& host_id, const FedPin& pin) {
    const Bytes message =
        protocol::RelayWriter(kPinLabel).long_text(host_id).u8(pin.federated).u64(pin.last_seen_us).take();
    return keyed_hash(key.view(), message);
}

FedPins verify_fed_records(const Partition& stored, const crypto::Secret32& key) {
    FedPins pins;
    for (const auto& [host_id, record] : stored) {
        const FedPin pin{record.federated, record.last_seen_us};
        const auto mac = base::from_hex(record.mac);
        if (mac && base::to_hex(*mac) == mac_of(key, host_id, pin)) pins.emplace(host_id, pin);
    }
    merge_fed_pins(pins, {});
    return pins;
}

/// Returns the time at which the newest pin of another identity was seen.
std::uint64_t newest(const base::JsonValue& partition) {
    std::uint64_t newest = 0;
    const auto records = base::read_part<std::map<std::string, base::JsonValue>>(partition);
    if (!records) return 0;
    for (const auto& [host_id, record] : *records) {
        const auto* fields = std::get_if<base::JsonValue::Object>(&record.content);
        if (!fields) continue;
        for (const auto& [key, value] : *fields) {
            const auto* seen = std::get_if<std::uint64_t>(&value.content);
            if (key == "last_seen_us" && seen) newest = std::max(newest, *seen);
        }
    }
    return newest;
}

bool drop_oldest(std::map<std::string, base::JsonValue>& others) {
    const auto oldest =
        std::ranges::min_element(others, {}, [](const auto& partition) { return newest(partition.second); });
    if (oldest == others.end()) return false;
    others.erase(oldest);
    return true;
}

/// Drops the least recently seen tenth of the records.
void trim(Partition& partition) {
    std::vector<std::pair<std::uint64_t, std::string>> by_age;
    for (const auto& [host_id, record] : partition) by_age.emplace_back(record.last_seen_us, host_id);
    const std::size_t dropped = std::max<std::size_t>(by_age.size() / 10, 1);
    std::ranges::partial_sort(by_age, by_age.begin() + static_cast<std::ptrdiff_t>(dropped));
    for (std::size_t i = 0; i < dropped; ++i) partition.erase(by_age[i].second);
}

}  // namespace

bool merge_fed_pins(FedPins& pins, const FedPins& others) {
    for (const auto& [host_id, other] : others) {
        FedPin& pin = pins[host_id];
        pin = {pin.federated || other.federated, std::max(pin.last_seen_us, other.last_seen_us)};
    }
    bool forgot = false;
    while (pins.size() > kMaxPins) {
        pins.erase(
            std::ranges::min_element(pins, {}, [](const auto& entry) { return entry.second.last_seen_us; }));
        forgot = true;
    }
    return forgot;
}

std::optional<crypto::Secret32> fed_pin_mac_key(const transport::ConnectionSigner& signer) {
    using Derived = std::optional<std::pair<crypto::Ed25519PublicKey, crypto::Secret32>>;
    // Cached, because a custody may ask the user to confirm each signature.
    static auto& last = base::make_leaked<base::Guarded<Derived>>();
    const auto public_key = signer.public_key();
    if (const auto known = last.get(); known && known->first == public_key) return known->second;
    const auto signature = signer.sign(bytes_of(kSignedLabel));
    if (!signature) return std::nullopt;
    auto key = crypto::default_suite().hkdf_extract(bytes_of(kKeySalt), *signature);
    last.set(Derived({public_key, key}));
    return key;
}

FedPinFile::FedPinFile(const crypto::Secret32& key)
    : key_(key), identity_(keyed_hash(bytes_of(kIdentitySalt), key.view())) {}

std::optional<FedPinFile> FedPinFile::read(std::string_view text, const crypto::Secret32& key) {
    auto store = base::read_json<FedExpectationStore>(text);
    if (!store) return std::nullopt;
    FedPinFile file(key);
    if (store->version == kFormerVersion && store->hosts) {
        file.own_ = verify_fed_records(*store->hosts, key);
        return file;
    }
    if (store->version != kFileVersion || !store->identities) return std::nullopt;
    for (auto& [identity, partition] : *store->identities)
        file.others_[identity] = std::get<base::JsonValue>(std::move(partition.form));
    if (const auto own = file.others_.extract(file.identity_)) {
        const auto records = base::read_part<Partition>(own.mapped());
        if (!records) return std::nullopt;
        file.own_ = verify_fed_records(*records, key);
    }
    return file;
}

std::string FedPinFile::write(const FedPins& own) {
    while (others_.size() > kMaxOtherIdentities) drop_oldest(others_);
    Partition records;
    for (const auto& [host_id, pin] : own)
        records[host_id] = {pin.federated, pin.last_seen_us, mac_of(key_, host_id, pin)};
    while (true) {
        FedExpectationStore store;
        auto& identities = store.identities.emplace();
        for (const auto& [identity, partition] : others_) identities[identity] = {partition};
        identities[identity_] = {records};
        std::string text = base::write_json(store);
        if (text.size() <= kMaxLen) return text;
        if (records.size() >= 2) {
            trim(records);
        } else if (!drop_oldest(others_)) {
            return text;
        }
    }
}

}  // namespace quillomar::client
