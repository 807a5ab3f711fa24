#pragma once

/// Marks a function whose loops the compiler should vectorize for the processor on which the program runs.
/// Other functions are optimized for size and for the oldest supported processor.
#if defined(__GNUC__) && !defined(__clang__) && defined(__x86_64__)
#define VECTORIZED __attribute__((target_clones("avx2", "default"), optimize("O3")))
#elif defined(__GNUC__) && !defined(__clang__)
#define VECTORIZED __attribute__((optimize("O3")))
#else
#define VECTORIZED
#endif
