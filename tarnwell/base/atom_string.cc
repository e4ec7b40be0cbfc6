#include "tarnwell/base/atom_string.h"

#include "tarnwell/base/atom_string_table.h"

namespace tarnwell::base {

AtomString::AtomString(const LChar* units, size_t length)
    : impl_(AtomStringTable::Instance().Add(std::span(units, length))) {}

AtomString::AtomString(const String& string)
    : impl_(string.IsEmpty()           ? RefPtr(StringImpl::Empty())
            : string.impl()->is_atom() ? RefPtr(string.impl())
                                       : AtomStringTable::Instance().Add(RefPtr(string.impl()))) {}

AtomString AtomString::FromUtf8(std::string_view text) {
  return DecodedUtf8(text).VisitUnits(
      [](auto units) { return AtomString(AtomStringTable::Instance().Add(units)); });
}

AtomStringTable& AtomStringTable::Instance() {
  // Never destroyed: other threads may still drop atoms while the process exits.
  static auto& table = *new AtomStringTable;
  return table;
}

template <typename Unit>
RefPtr<StringImpl> AtomStringTable::AddUnits(std::span<const Unit> units) {
  if (units.empty()) return RefPtr(StringImpl::Empty());
  return FindOrAdd(units, [&] { return StringImpl::Create(units); });
}

RefPtr<StringImpl> AtomStringTable::Add(const RefPtr<StringImpl>& string) {
  return FindOrAdd(string.get(), [&] { return string; });
}

template <typename Key, typename Create>
RefPtr<StringImpl> AtomStringTable::FindOrAdd(const Key& key, Create create) {
  std::lock_guard lock(mutex_);
  auto found = atoms_.find(key);
  if (found != atoms_.end()) {
    if ((*found)->TryRef()) return AdoptRef(*found);
    // Its last user is on the way to RemoveIfNeeded, which will not find it.
    atoms_.erase(found);
  }
  RefPtr<StringImpl> atom = create();
  atoms_.insert(atom.get());
  atom->hash_and_flags_.fetch_or(StringImpl::kIsAtom, std::memory_order_relaxed);
  return atom;
}

void AtomStringTable::RemoveIfNeeded(StringImpl* atom) {
  std::lock_guard lock(mutex_);
  // Two atoms are equal only when they are the same object: a successor of this text stays.
  atoms_.erase(atom);
}

}  // namespace tarnwell::base
