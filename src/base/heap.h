#pragma once

#include <cstddef>

/// The memory of a program that now and then needs much of it, without delay. The system gives it page by
/// page as it is touched for the first time: for an encoder and its first picture, that takes longer than
/// their work.
namespace quillomar::base {

/// From now on what is released stays with the process until give_back_memory(). For the start of a program.
void keep_released_memory();

/// Gets so much from the system on several threads at once, for whoever allocates next. Does nothing in a
/// program that doesn't keep it.
void fetch_memory(std::size_t bytes);

void give_back_memory();

}  // namespace quillomar::base
