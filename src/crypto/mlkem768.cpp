#include "crypto/mlkem768.h"

#include <openssl/evp.h>

#include "base/end_process.h"
#include "base/result.h"

namespace quillomar::crypto::mlkem768 {
namespace {

constexpr int kN = 256;     // coefficients in a polynomial
constexpr int kRank = 3;    // polynomials in a vector
constexpr int kQ = 3329;    // the modulus of every coefficient
constexpr int kUBits = 10;  // bits per coefficient of u in a ciphertext
constexpr int kVBits = 4;   // bits per coefficient of v in a ciphertext
constexpr std::size_t kPackedPolySize = kN * 12 / 8;
constexpr std::size_t kPackedVectorSize = kRank * kPackedPolySize;
constexpr std::size_t kPackedUSize = kN * kUBits / 8;

using Seed = std::span<const std::uint8_t, 32>;

/// A polynomial modulo X^256 + 1, or its number-theoretic transform. Wipes its memory, because any polynomial
/// may be secret.
struct Poly {
    std::array<std::int16_t, kN> at{};

    Poly() = default;
    Poly(const Poly&) = default;
    Poly& operator=(const Poly&) = default;
    ~Poly() { sodium_memzero(at.data(), sizeof at); }

    Poly& operator+=(const Poly& other) {
        for (int i = 0; i < kN; ++i) at[i] = static_cast<std::int16_t>(at[i] + other.at[i]);
        return *this;
    }
};
using Vector = std::array<Poly, kRank>;

// --- Arithmetic modulo q, in Montgomery form with R = 2^16, which needs neither divisions nor branches.

constexpr int power(int base, int exponent) {
    int result = 1;
    for (int i = 0; i < exponent; ++i) result = result * base % kQ;
    return result;
}

constexpr std::int16_t centered(int x) { return static_cast<std::int16_t>(x > kQ / 2 ? x - kQ : x); }

constexpr int kR = (1 << 16) % kQ;
constexpr std::int16_t kR2 = centered(kR * kR % kQ);
constexpr std::int16_t kR2Over128 = centered(kR * kR % kQ * power(128, kQ - 2) % kQ);

/// Returns a * b / R modulo q, between -q and q.
std::int16_t multiply(std::int16_t a, std::int16_t b) {
    constexpr int kInverseOfQ = -3327;  // modulo R
    std::int32_t product = std::int32_t{a} * b;
    auto multiple = static_cast<std::int16_t>(static_cast<std::int16_t>(product) * kInverseOfQ);
    return static_cast<std::int16_t>((product - std::int32_t{multiple} * kQ) >> 16);
}

/// Returns `a` modulo q, between -q/2 and q/2.
std::int16_t reduce(std::int16_t a) {
    constexpr std::int32_t kReciprocal = ((1 << 26) + kQ / 2) / kQ;
    auto quotient = static_cast<std::int16_t>((kReciprocal * a + (1 << 25)) >> 26);
    return static_cast<std::int16_t>(a - quotient * kQ);
}

/// Returns `a` modulo q, from 0 to q - 1.
std::uint32_t canonical(std::int16_t a) {
    std::int16_t x = reduce(a);
    return static_cast<std::uint32_t>(x + ((x >> 15) & kQ));
}

void reduce(Poly& p) {
    for (auto& x : p.at) x = reduce(x);
}

// --- The number-theoretic transform.

/// Powers of 17, a 256th root of unity, times R, in bit-reversed order.
constexpr auto kRoots = [] {
    std::array<std::int16_t, 128> roots{};
    for (int i = 0; i < 128; ++i) {
        int reversed = 0;
        for (int bit = 0; bit < 7; ++bit) reversed |= (i >> bit & 1) << (6 - bit);
        roots[i] = centered(power(17, reversed) * kR % kQ);
    }
    return roots;
}();

void transform(Poly& p) {
    int root = 1;
    for (int half = kN / 2; half >= 2; half /= 2) {
        for (int start = 0; start < kN; start += 2 * half, ++root) {
            for (int i = start; i < start + half; ++i) {
                std::int16_t t = multiply(kRoots[root], p.at[i + half]);
                p.at[i + half] = static_cast<std::int16_t>(p.at[i] - t);
                p.at[i] = static_cast<std::int16_t>(p.at[i] + t);
            }
        }
    }
    reduce(p);
}

/// Transforms a sum of products back, and removes the factor 1/R that add_product() leaves.
void transform_back(Poly& p) {
    int root = 127;
    for (int half = 2; half <= kN / 2; half *= 2) {
        for (int start = 0; start < kN; start += 2 * half, --root) {
            for (int i = start; i < start + half; ++i) {
                std::int16_t low = p.at[i], high = p.at[i + half];
                p.at[i] = reduce(static_cast<std::int16_t>(low + high));
                p.at[i + half] = multiply(kRoots[root], static_cast<std::int16_t>(high - low));
            }
        }
    }
    for (auto& x : p.at) x = multiply(x, kR2Over128);
}

/// Adds a * b / R to `sum`. All three are transforms: 128 polynomials of degree one each.
void add_product(Poly& sum, const Poly& a, const Poly& b) {
    for (int i = 0; i < kN; i += 2) {
        std::int16_t root = kRoots[64 + i / 4];
        if (i % 4 != 0) root = static_cast<std::int16_t>(-root);
        std::int16_t wrapped = multiply(multiply(a.at[i + 1], b.at[i + 1]), root);
        sum.at[i] = static_cast<std::int16_t>(sum.at[i] + multiply(a.at[i], b.at[i]) + wrapped);
        sum.at[i + 1] = static_cast<std::int16_t>(sum.at[i + 1] + multiply(a.at[i], b.at[i + 1]) +
                                                  multiply(a.at[i + 1], b.at[i]));
    }
}

Poly inner_product(const Vector& a, const Vector& b) {
    Poly sum;
    for (int i = 0; i < kRank; ++i) add_product(sum, a[i], b[i]);
    reduce(sum);
    return sum;
}

// --- Hashing and sampling.

enum class Sponge { Sha3_256, Sha3_512, Shake128, Shake256 };

/// Writes the digest of the concatenated parts to `out`.
void hash(Sponge sponge, std::initializer_list<ByteView> parts, std::span<std::uint8_t> out) {
    static const std::array<EVP_MD*, 4> algorithms = {
        EVP_MD_fetch(nullptr, "SHA3-256", nullptr), EVP_MD_fetch(nullptr, "SHA3-512", nullptr),
        EVP_MD_fetch(nullptr, "SHAKE128", nullptr), EVP_MD_fetch(nullptr, "SHAKE256", nullptr)};
    bool extendable = sponge == Sponge::Shake128 || sponge == Sponge::Shake256;

    EVP_MD_CTX* context = EVP_MD_CTX_new();
    bool done = context && EVP_DigestInit_ex2(context, algorithms[static_cast<int>(sponge)], nullptr);
    for (ByteView part : parts) done = done && EVP_DigestUpdate(context, part.data(), part.size());
    done = done && (extendable ? EVP_DigestFinalXOF(context, out.data(), out.size())
                               : EVP_DigestFinal_ex(context, out.data(), nullptr));
    EVP_MD_CTX_free(context);
    if (!done) base::end_process("SHA-3 is not available");
}

/// Two secrets of 32 bytes from one SHA3-512 digest.
struct SecretPair {
    SecretBytes<64> both;
    SecretPair(ByteView a, ByteView b) { hash(Sponge::Sha3_512, {a, b}, both.mutable_view()); }
    Seed first() const { return both.view().first<32>(); }
    Seed second() const { return both.view().last<32>(); }
};

/// Returns an entry of the public matrix, which is uniformly distributed and already a transform.
Poly sample_uniform(Seed seed, int column, int row) {
    constexpr std::size_t kBlock = 168;
    const std::uint8_t position[] = {static_cast<std::uint8_t>(column), static_cast<std::uint8_t>(row)};
    std::array<std::uint8_t, 8 * kBlock> stream;
    // Three blocks contain enough usable values in 99 of 100 cases, eight blocks always.
    for (std::size_t length : {3 * kBlock, stream.size()}) {
        hash(Sponge::Shake128, {seed, position}, std::span(stream).first(length));
        Poly p;
        int count = 0;
        for (std::size_t i = 0; i < length && count < kN; i += 3) {
            int low = stream[i] | (stream[i + 1] & 15) << 8;
            int high = stream[i + 1] >> 4 | stream[i + 2] << 4;
            if (low < kQ) p.at[count++] = static_cast<std::int16_t>(low);
            if (high < kQ && count < kN) p.at[count++] = static_cast<std::int16_t>(high);
        }
        if (count == kN) return p;
    }
    base::end_process("SHAKE128 is broken");
}

/// Returns a secret polynomial with coefficients from -2 to 2.
Poly sample_small(Seed seed, int number) {
    const std::uint8_t suffix = static_cast<std::uint8_t>(number);
    SecretBytes<kN / 2> bits;
    hash(Sponge::Shake256, {seed, {&suffix, 1}}, bits.mutable_view());
    Poly p;
    for (int i = 0; i < kN; ++i) {
        int x = bits.data()[i / 2] >> (i % 2 * 4);
        p.at[i] = static_cast<std::int16_t>((x & 1) + (x >> 1 & 1) - (x >> 2 & 1) - (x >> 3 & 1));
    }
    return p;
}

Vector sample_small_vector(Seed seed, int first_number) {
    Vector v;
    for (int i = 0; i < kRank; ++i) v[i] = sample_small(seed, first_number + i);
    return v;
}

// --- Packing.

/// Rounds a coefficient to `bits` bits.
constexpr std::uint32_t compress(std::uint32_t x, int bits) {
    // Multiplies by the reciprocal, because the duration of a division could reveal the secret.
    constexpr std::uint64_t kReciprocal = (std::uint64_t{1} << 32) / kQ;
    return static_cast<std::uint32_t>(((std::uint64_t{x} << bits) + kQ / 2 + 1) * kReciprocal >> 32) &
           ((1U << bits) - 1);
}

constexpr std::int16_t decompress(std::uint32_t x, int bits) {
    return static_cast<std::int16_t>((x * kQ + (1U << (bits - 1))) >> bits);
}

/// Writes `Bits` bits of each coefficient. 12 bits are a whole coefficient.
template <int Bits>
void pack(const Poly& p, std::uint8_t* out) {
    std::uint32_t pending = 0;
    int held = 0;
    for (std::int16_t coefficient : p.at) {
        std::uint32_t x = canonical(coefficient);
        pending |= (Bits == 12 ? x : compress(x, Bits)) << held;
        for (held += Bits; held >= 8; held -= 8, pending >>= 8) *out++ = static_cast<std::uint8_t>(pending);
    }
}

template <int Bits>
Poly unpack(const std::uint8_t* in) {
    Poly p;
    std::uint32_t pending = 0;
    int held = 0;
    for (std::int16_t& coefficient : p.at) {
        for (; held < Bits; held += 8) pending |= std::uint32_t{*in++} << held;
        std::uint32_t x = pending & ((1U << Bits) - 1);
        coefficient = Bits == 12 ? static_cast<std::int16_t>(x) : decompress(x, Bits);
        pending >>= Bits;
        held -= Bits;
    }
    return p;
}

Vector unpack_vector(const std::uint8_t* in) {
    Vector v;
    for (int i = 0; i < kRank; ++i) v[i] = unpack<12>(in + i * kPackedPolySize);
    return v;
}

// --- The underlying public-key encryption.

MlKemCiphertext encrypt(const std::uint8_t* public_key, Seed message, Seed randomness) {
    Vector t = unpack_vector(public_key);
    Seed matrix_seed(public_key + kPackedVectorSize, 32);
    Vector y = sample_small_vector(randomness, 0);
    for (Poly& p : y) transform(p);

    MlKemCiphertext ciphertext;
    for (int i = 0; i < kRank; ++i) {
        Vector column;
        for (int j = 0; j < kRank; ++j) column[j] = sample_uniform(matrix_seed, i, j);
        Poly u = inner_product(column, y);
        transform_back(u);
        u += sample_small(randomness, kRank + i);
        pack<kUBits>(u, ciphertext.data() + i * kPackedUSize);
    }
    Poly v = inner_product(t, y);
    transform_back(v);
    v += sample_small(randomness, 2 * kRank);
    v += unpack<1>(message.data());
    pack<kVBits>(v, ciphertext.data() + kRank * kPackedUSize);
    return ciphertext;
}

Secret32 decrypt(const std::uint8_t* secret_key, const MlKemCiphertext& ciphertext) {
    Vector s = unpack_vector(secret_key);
    Vector u;
    for (int i = 0; i < kRank; ++i) {
        u[i] = unpack<kUBits>(ciphertext.data() + i * kPackedUSize);
        transform(u[i]);
    }
    Poly mask = inner_product(s, u);
    transform_back(mask);
    Poly noisy = unpack<kVBits>(ciphertext.data() + kRank * kPackedUSize);
    for (int i = 0; i < kN; ++i) noisy.at[i] = static_cast<std::int16_t>(noisy.at[i] - mask.at[i]);
    Secret32 message;
    pack<1>(noisy, message.data());
    return message;
}

// A secret key contains the secret vector, the public key, its digest, and the secret that replaces the
// result if a ciphertext is invalid.
constexpr std::size_t kPublicKeyAt = kPackedVectorSize;
constexpr std::size_t kDigestAt = kPublicKeyAt + kMlKemPublicKeyLen;
constexpr std::size_t kRefusalAt = kDigestAt + 32;
static_assert(kRefusalAt + 32 == kMlKemSecretKeyLen);

}  // namespace

MlKemKeyPair keygen(std::span<const std::uint8_t, 32> d, std::span<const std::uint8_t, 32> z) {
    const std::uint8_t rank = kRank;
    SecretPair seeds(d, {&rank, 1});
    Seed matrix_seed = seeds.first();
    Vector s = sample_small_vector(seeds.second(), 0);
    for (Poly& p : s) transform(p);

    MlKemKeyPair pair;
    for (int i = 0; i < kRank; ++i) {
        Vector row;
        for (int j = 0; j < kRank; ++j) row[j] = sample_uniform(matrix_seed, j, i);
        Poly t = inner_product(row, s);
        for (auto& x : t.at) x = multiply(x, kR2);  // removes the factor 1/R
        Poly error = sample_small(seeds.second(), kRank + i);
        transform(error);
        t += error;
        pack<12>(t, pair.public_key.data() + i * kPackedPolySize);
        pack<12>(s[i], pair.secret.data() + i * kPackedPolySize);
    }
    std::copy(matrix_seed.begin(), matrix_seed.end(), pair.public_key.begin() + kPackedVectorSize);

    std::copy(pair.public_key.begin(), pair.public_key.end(), pair.secret.data() + kPublicKeyAt);
    hash(Sponge::Sha3_256, {pair.public_key}, pair.secret.mutable_view().subspan<kDigestAt, 32>());
    std::copy(z.begin(), z.end(), pair.secret.data() + kRefusalAt);
    return pair;
}

std::expected<MlKemEncapsulation, CryptoError> encapsulate(const MlKemPublicKey& peer,
                                                           std::span<const std::uint8_t, 32> m) {
    for (const Poly& p : unpack_vector(peer.data())) {
        for (std::int16_t x : p.at) {
            if (x >= kQ) return fail(crypto_error::KemFailure{});
        }
    }
    Hash digest;
    hash(Sponge::Sha3_256, {peer}, digest);
    SecretPair derived(m, digest);
    return MlKemEncapsulation{encrypt(peer.data(), m, derived.second()), Secret32(derived.first())};
}

Secret32 decapsulate(const MlKemSecretKey& own, const MlKemCiphertext& ciphertext) {
    Secret32 message = decrypt(own.data(), ciphertext);
    SecretPair derived(message.view(), own.view().subspan<kDigestAt, 32>());
    Secret32 secret;
    hash(Sponge::Shake256, {own.view().subspan<kRefusalAt, 32>(), ciphertext}, secret.mutable_view());

    // Selects one of the two secrets in constant time.
    MlKemCiphertext expected = encrypt(own.data() + kPublicKeyAt, message.view(), derived.second());
    int differs = sodium_memcmp(expected.data(), ciphertext.data(), ciphertext.size());  // 0 or -1
    auto genuine = static_cast<std::uint8_t>(~differs);
    for (std::size_t i = 0; i < secret.size(); ++i) {
        secret.data()[i] ^= genuine & (secret.data()[i] ^ derived.first()[i]);
    }
    return secret;
}

}  // namespace quillomar::crypto::mlkem768
