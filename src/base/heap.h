#pragma once

#include <cstddef>

/// Memory management of a program. Call the first two functions at its start.
namespace quillomar::base {

/// Makes all threads allocate from the same memory. By default, each thread gets its own arena, and released
/// memory stays in it, so programs with short-lived threads, such as those of sessions, would grow.
void use_single_malloc_arena();

/// Keeps released memory in the process until trim_heap() is called. Otherwise the system provides
/// memory page by page when it is first used. For an encoder and its first video frame, that would take
/// longer than the encoding.
void keep_released_memory();

/// Allocates this much memory from the system in advance, on several threads. Does nothing unless
/// keep_released_memory() was called.
void prefault_memory(std::size_t bytes);

void trim_heap();

}  // namespace quillomar::base
