#pragma once

#include <cstddef>

namespace tarnwell::base {

// By itself the C library lets the memory of a thread grow by 4 KB, each with a call and a page
// fault: 12,000 times for a document of 10,000 nodes. After this call the next `blocks` times 30 MB
// come in pages of 2 MB, as they are used.
//
// It takes addresses, but no memory. For the whole process it means that blocks of up to 30 MB are
// taken from the memory of their thread and stay there when they are freed, as the library does it
// of its own accord once a program has freed such a block.
void UseLargePages(int blocks);

// Uses as much of the memory that the thread takes next, and frees it again. The system needs 0.1
// ms for a large page, and 10 on some virtual machines: a thread that waits for work spends them
// before it comes.
void TouchMemory(size_t bytes);

// Gives back to the system what is free. Until memory is touched it comes in small pages again, for
// the system would make large ones of what is left, and take all of it.
void GiveMemoryBack();

}  // namespace tarnwell::base
