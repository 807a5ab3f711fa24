#pragma once

#include <openssl/x509.h>

#include <memory>

#include "base/bytes.h"

namespace quillomar::pop {

template <auto release>
struct ReleaseWith {
    template <typename T>
    void operator()(T* object) const {
        release(object);
    }
};
/// Smart pointer for OpenSSL objects.
template <typename T, auto release>
using Owner = std::unique_ptr<T, ReleaseWith<release>>;

/// Parses a certificate in DER format. Returns nullptr if it is invalid.
inline Owner<X509, X509_free> parse_certificate(ByteView der) {
    const unsigned char* in = der.data();
    return Owner<X509, X509_free>(d2i_X509(nullptr, &in, static_cast<long>(der.size())));
}

}  // namespace quillomar::pop
