#pragma once

/// Marks a function whose plain loops the compiler should turn into vector code, for the processor that the
/// program runs on. Other functions are built for size and for the oldest processor.
#if defined(__GNUC__) && !defined(__clang__) && defined(__x86_64__)
#define VECTORISED __attribute__((target_clones("avx2", "default"), optimize("O3")))
#elif defined(__GNUC__) && !defined(__clang__)
#define VECTORISED __attribute__((optimize("O3")))
#else
#define VECTORISED
#endif
