#pragma once

#include <cstddef>

#include "PolyOverlayKeySet.h"
#include "PolySmallVector.h"

namespace PolyOverlay {

/// The base of the walks around an element. A walk gathers its items when it starts, without allocation
/// unless there are many, and is then a range:
///
///     for (const OrientedTriangle& around : EdgeOrbit(bar)) ...
///
/// It does not hear of later edits: start it again after one. Loops that need a cursor use `Get`, `Next` and
/// `IsDone`.
template <class Item, std::size_t InlineCount>
class Walk {
 public:
  const Item* begin() const { return _items.begin(); }
  const Item* end() const { return _items.end(); }
  std::size_t size() const { return _items.size(); }
  bool empty() const { return _items.empty(); }
  const Item& operator[](std::size_t position) const { return _items[position]; }
  int GetCount() const { return static_cast<int>(_items.size()); }

  const Item& Get() const { return _items[_position]; }
  void Next() { ++_position; }
  bool IsDone() const { return _position >= _items.size(); }

 protected:
  void Clear() {
    _items.clear();
    _position = 0;
  }

  Poly::SmallVector<Item, InlineCount> _items;
  std::size_t _position = 0;
};

/// A walk that yields no item twice, in the order in which they were first met.
template <class Item>
class DistinctWalk {
 public:
  const Item* begin() const { return _items.begin(); }
  const Item* end() const { return _items.end(); }
  std::size_t size() const { return _items.Size(); }
  bool empty() const { return _items.IsEmpty(); }
  const Item& operator[](std::size_t position) const { return begin()[position]; }
  int GetCount() const { return static_cast<int>(_items.Size()); }
  bool Contains(const Item& item) const { return _items.Contains(item); }

  const Item& Get() const { return _items[_position]; }
  void Next() { ++_position; }
  bool IsDone() const { return _position >= _items.Size(); }

 protected:
  void Clear() {
    _items.RemoveAll();
    _position = 0;
  }

  KeySet<Item> _items;
  unsigned _position = 0;
};

}  // namespace PolyOverlay
