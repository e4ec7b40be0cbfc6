#pragma once

namespace tarnwell::base {

// Reports fatal signals with the stack of the thread that crashed, then lets the process end as it
// would have without. For programs of our own: a host has handlers already.
void AttachSignalHandlers(bool install);

}  // namespace tarnwell::base
