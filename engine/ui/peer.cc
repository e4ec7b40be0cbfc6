/*
 * Ties an engine object to an instance of the program by keeping its address in the instance's
 * native field 0, where 0 means that there is none. AttachPeer fills the field once and leaves
 * deletion to a finalizer; FindPeer reads the address back.
 */
#include "engine/ui/peer.h"

#include "engine/vm/include/program_code.h"

namespace engine {

void AttachPeer(Dart_Handle instance, std::unique_ptr<Peer> peer, size_t byte_size) {
  intptr_t field = 0;
  const Dart_Handle read = Dart_GetNativeInstanceField(instance, 0, &field);
  if (Dart_IsError(read)) Dart_PropagateError(read);
  if (field != 0) vm::ThrowError("The object has been created already.");
  const Dart_Handle written =
      Dart_SetNativeInstanceField(instance, 0, reinterpret_cast<intptr_t>(peer.get()));
  if (Dart_IsError(written)) Dart_PropagateError(written);
  // Ownership is given up only here, after both calls on the field have succeeded. The address
  // travels as a void* made from a Peer*, so it must be cast back to exactly that type.
  Dart_NewFinalizableHandle(instance, peer.release(), sizeof(Peer) + byte_size,
                            [](void*, void* peer) { delete static_cast<Peer*>(peer); });
}

Peer* FindPeer(Dart_Handle instance) {
  // The first field of an instance that stands for an object of the program's isn't ours.
  if (!instance || vm::NativeObjectOf(vm::ValueOf(instance))) return nullptr;
  intptr_t field = 0;
  // An instance without such a field counts as one without an object; the error isn't passed on.
  if (Dart_IsError(Dart_GetNativeInstanceField(instance, 0, &field))) return nullptr;
  return reinterpret_cast<Peer*>(field);
}

}  // namespace engine
