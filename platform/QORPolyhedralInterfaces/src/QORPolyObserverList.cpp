/*
 * Keeps each observer once, as a plain pointer. While _telling is not zero, removal only nulls the
 * entry, so the others keep their places; the Walk that brings it to zero erases the nulls.
 */
#include "QORPolyObserverList.h"

#include <algorithm>

using Base = QORPolyObserverListBase;

HRESULT Base::AddObserver(void* observer) {
  if (!observer) return E_INVALIDARG;
  if (std::find(_observers.begin(), _observers.end(), observer) != _observers.end()) return S_FALSE;
  _observers.push_back(observer);
  return S_OK;
}

HRESULT Base::RemoveObserver(void* observer) {
  const auto found = std::find(_observers.begin(), _observers.end(), observer);
  // Null could match an entry that was already nulled.
  if (!observer || found == _observers.end()) return S_FALSE;
  if (_telling)
    *found = nullptr;
  else
    _observers.erase(found);
  return S_OK;
}

Base::Walk::~Walk() {
  if (--list._telling == 0) std::erase(list._observers, nullptr);
}
