#pragma once

#include <cstddef>

/// Memory management of a program. Call the first two functions at its start.
namespace quillomar::base {

/// Makes all threads allocate from the same memory. By default, each thread gets its own arena, and released
/// memory stays in it, so programs with short-lived threads, such as those of sessions, would grow.
void share_memory_between_threads();

/// Keeps released memory in the process until give_back_memory() is called. Otherwise the system provides
/// memory page by page when it is first used. For an encoder and its first video frame, that would take
/// longer than the encoding.
void keep_released_memory();

/// Allocates this much memory from the system in advance, on several threads. Does nothing unless
/// keep_released_memory() was called.
void fetch_memory(std::size_t bytes);

void give_back_memory();

}  // namespace quillomar::base
