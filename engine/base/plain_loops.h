// ROWS before a function of plain loops over rows of bytes makes it up to twice as fast.
#pragma once

// The same plain loops for processors with and without wider registers. Clang gives them names that no linker finds.
#if defined(__x86_64__) && !defined(__clang__) && !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
#define ROWS __attribute__((target_clones("avx2", "default")))
#define HAS_WIDE_ROWS  // what is written by hand for such registers asks __builtin_cpu_supports("avx2")
#else
#define ROWS
#endif
