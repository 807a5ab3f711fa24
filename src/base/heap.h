#pragma once

#include <cstddef>

/// How a program keeps its memory. The first two are for its start.
namespace quillomar::base {

/// By itself each thread gets a place of its own for what it allocates, and much that is released there
/// stays: a program whose threads come and go, as those of its sessions do, would grow.
void share_memory_between_threads();

/// From now on what is released stays with the process until give_back_memory(). The system gives memory page
/// by page as it is touched for the first time: for an encoder and its first picture, that takes longer than
/// their work.
void keep_released_memory();

/// Gets so much from the system on several threads at once, for whoever allocates next. Does nothing in a
/// program that doesn't keep it.
void fetch_memory(std::size_t bytes);

void give_back_memory();

}  // namespace quillomar::base
