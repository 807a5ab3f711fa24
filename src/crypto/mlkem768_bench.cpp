/*
 * Measures ML-KEM key generation, encapsulation and decapsulation through the shared suite. The
 * first two timings include drawing random bytes from the operating system, because the suite does
 * that on each call.
 */
#include <benchmark/benchmark.h>

#include "crypto/suite.h"

namespace quillomar::crypto {
namespace {

void mlkem_keygen(benchmark::State& state) {
    for (auto _ : state) benchmark::DoNotOptimize(default_suite().mlkem_keygen());
}
BENCHMARK(mlkem_keygen);

void mlkem_encap(benchmark::State& state) {
    MlKemKeyPair pair = default_suite().mlkem_keygen();
    for (auto _ : state) benchmark::DoNotOptimize(default_suite().mlkem_encap(pair.public_key));
}
BENCHMARK(mlkem_encap);

void mlkem_decap(benchmark::State& state) {
    MlKemKeyPair pair = default_suite().mlkem_keygen();
    // Runs before the loop, so only decapsulation of this one genuine ciphertext is timed.
    auto sent = default_suite().mlkem_encap(pair.public_key).value();
    for (auto _ : state) benchmark::DoNotOptimize(default_suite().mlkem_decap(pair.secret, sent.ciphertext));
}
BENCHMARK(mlkem_decap);

}  // namespace
}  // namespace quillomar::crypto
