/*
 * Creates P-256 keys and X.509 certificates in memory with OpenSSL and hands them out as PEM text.
 * The constructor makes the authority's key and certificate. Each issue() call then makes a fresh
 * key, has sign() build a certificate for it, signed with the authority's key, and converts both
 * to PEM through a memory BIO. The OpenSSL objects stay inside the class, so callers own nothing
 * but strings.
 */
#pragma once

#include <gtest/gtest.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>

#include <memory>
#include <string>

namespace quillomar::testing {

/// A certificate authority for one test. Issues certificates for servers and clients.
class CertificateAuthority {
 public:
    /// PEM format.
    struct Identity {
        std::string certificate;
        std::string private_key;
    };

    CertificateAuthority()
        : key_(new_key()), root_(sign("CN=Test authority", "", "critical,CA:TRUE", *key_)) {}

    /// Returns the authority's certificate, for peers that must trust it.
    std::string certificate() const { return pem(*root_); }
    /// `names` has the format of OpenSSL: "IP:127.0.0.1,DNS:localhost".
    Identity issue(const std::string& names) const {
        const Key key = new_key();
        return {pem(*sign("CN=Test", names, "critical,CA:FALSE", *key)), pem(*key)};
    }

 private:
    struct Release {
        void operator()(EVP_PKEY* key) const { EVP_PKEY_free(key); }
        void operator()(X509* certificate) const { X509_free(certificate); }
        void operator()(BIO* bio) const { BIO_free(bio); }
    };
    using Key = std::unique_ptr<EVP_PKEY, Release>;
    using Certificate = std::unique_ptr<X509, Release>;

    static Key new_key() { return Key(EVP_EC_gen("P-256")); }

    // `subject` must start with "CN=": the first three characters are skipped, so "CN=Test" gives
    // the common name "Test". `key` is the key being certified, while the signature is made with
    // key_.
    Certificate sign(const std::string& subject, const std::string& names, const char* constraints,
                     EVP_PKEY& key) const {
        Certificate made(X509_new());
        X509_set_version(made.get(), X509_VERSION_3);
        ASN1_INTEGER_set(X509_get_serialNumber(made.get()), ++serial_);
        // Valid from an hour ago until a day from now, so a peer whose clock is slightly behind
        // accepts it too.
        X509_gmtime_adj(X509_getm_notBefore(made.get()), -3600);
        X509_gmtime_adj(X509_getm_notAfter(made.get()), 24 * 3600);
        X509_NAME_add_entry_by_txt(X509_get_subject_name(made.get()), "CN", MBSTRING_ASC,
                                   reinterpret_cast<const unsigned char*>(subject.c_str() + 3), -1, -1, 0);
        X509* issuer = root_ ? root_.get() : made.get();
        X509_set_issuer_name(made.get(), X509_get_subject_name(issuer));
        X509_set_pubkey(made.get(), &key);
        extend(*made, NID_basic_constraints, constraints);
        if (!names.empty()) extend(*made, NID_subject_alt_name, names.c_str());
        // The signature covers the fields and extensions set above, so this has to be the last
        // step.
        EXPECT_GT(X509_sign(made.get(), key_.get(), EVP_sha256()), 0);
        return made;
    }
    static void extend(X509& certificate, int what, const char* value) {
        X509_EXTENSION* extension = X509V3_EXT_conf_nid(nullptr, nullptr, what, value);
        EXPECT_NE(extension, nullptr) << value;
        X509_add_ext(&certificate, extension, -1);
        // X509_add_ext() has added a copy, so this one must still be freed.
        X509_EXTENSION_free(extension);
    }

    template <typename Write>
    static std::string written(Write&& write) {
        const std::unique_ptr<BIO, Release> memory(BIO_new(BIO_s_mem()));
        write(memory.get());
        char* text = nullptr;
        // `text` points into the BIO's own buffer and has no terminating zero. The returned string
        // copies it by size before `memory` is destroyed.
        const long size = BIO_get_mem_data(memory.get(), &text);
        return {text, static_cast<std::size_t>(size)};
    }
    static std::string pem(X509& certificate) {
        return written([&](BIO* to) { PEM_write_bio_X509(to, &certificate); });
    }
    static std::string pem(EVP_PKEY& key) {
        return written(
            [&](BIO* to) { PEM_write_bio_PrivateKey(to, &key, nullptr, nullptr, 0, nullptr, nullptr); });
    }

    // Mutable because issue() is const. Incremented before use: the authority's certificate gets
    // 1, the first issued one 2.
    mutable long serial_ = 0;
    Key key_;
    Certificate root_;
};

}  // namespace quillomar::testing
