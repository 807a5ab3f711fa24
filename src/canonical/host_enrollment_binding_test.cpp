/*
 * Parses the binding vectors that carry no error and checks how their fields relate, then expects
 * a failure once a byte is appended.
 */
#include "canonical/host_enrollment_binding.h"

#include "canonical/testing/documents.h"

namespace quillomar::canonical {
namespace {

using testing::Json;

TEST(HostEnrollmentBinding, IsParsedOnlyIfWellFormed) {
    for (const Json& vector : testing::load_vectors("vectors/signed_documents.json")) {
        if (testing::subject_of(vector) != HostEnrollmentBinding::kSchema || vector.contains("error")) {
            continue;
        }
        Bytes body = testing::vector_bytes(vector.at("bytes"));
        auto binding = parse_host_enrollment_binding_v1(body).value();
        EXPECT_EQ(binding.host_id, "56475aa75463474c0285df5dbf2bcab7");
        // The host id is the first 32 of the digest's 64 hexadecimal digits, that is its first 16
        // bytes.
        EXPECT_EQ(base::to_hex(binding.host_pubkey_sha256).substr(0, 32), binding.host_id);
        // 600000 ms are ten minutes, counted from the time of issue and not from not_before_ms.
        EXPECT_EQ(binding.not_after_ms - binding.issued_at_ms, 600000u);
        body.push_back(0);
        EXPECT_EQ(parse_host_enrollment_binding_v1(body).error(), ZqCborError::FloatOrSimpleForbidden);
    }
}

}  // namespace
}  // namespace quillomar::canonical
