/*
 * Creates throwaway Ed25519 certificates for tests, entirely in memory. The key signs its own
 * certificate, and both are then written as PEM text through memory BIOs and copied into strings,
 * so nothing of OpenSSL's outlives the call.
 */
#pragma once

#include <openssl/evp.h>
#include <openssl/pem.h>

#include <string>

#include "pop/federation/openssl_owner.h"

namespace quillomar::testing {

/// A self-signed certificate and its key in PEM format. The certificate has expired and contains no name.
struct TunnelCertificate {
    std::string certificate;
    std::string key;
};

inline std::string pem_text(BIO* out) {
    char* text = nullptr;
    const long length = BIO_get_mem_data(out, &text);
    // `text` points into the BIO's own buffer, so it is copied before the BIO is freed.
    return {text, static_cast<std::size_t>(length)};
}

inline TunnelCertificate make_certificate() {
    using pop::Owner;
    Owner<EVP_PKEY, EVP_PKEY_free> key(EVP_PKEY_Q_keygen(nullptr, nullptr, "ED25519"));
    Owner<X509, X509_free> certificate(X509_new());
    X509_set_version(certificate.get(), 2);
    // Offsets are in seconds from now: the certificate was valid for 1000 seconds and expired 1000
    // seconds ago.
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), -2000);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), -1000);
    X509_set_pubkey(certificate.get(), key.get());
    // Ed25519 hashes internally, so OpenSSL requires a null digest here.
    X509_sign(certificate.get(), key.get(), nullptr);

    Owner<BIO, BIO_free> certificate_out(BIO_new(BIO_s_mem())), key_out(BIO_new(BIO_s_mem()));
    PEM_write_bio_X509(certificate_out.get(), certificate.get());
    PEM_write_bio_PKCS8PrivateKey(key_out.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr);
    return {pem_text(certificate_out.get()), pem_text(key_out.get())};
}

}  // namespace quillomar::testing
