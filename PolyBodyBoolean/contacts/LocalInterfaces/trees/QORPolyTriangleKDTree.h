#pragma once

#include <algorithm>

#include "PolyMap.h"
#include "PolyOverlayPieceTree.h"
#include "QORAssert.h"

/// A KD-tree over triangles that are named by keys, and that come, change and go. Changes are noted at any
/// time and applied together; while some are pending, searches are refused. `Key` is ordered and has a
/// `QORComparator`.
template <class Key>
class QORPolyTriangleKDTree {
 public:
  /// Writes the corners that a key has now and returns its group, or a negative number when it has none.
  using GetTrianglePosition = std::function<int(const Key&, QORMathPoint corners[3])>;

  explicit QORPolyTriangleKDTree(GetTrianglePosition position)
      : _position(std::move(position)),
        _tree([this](int item, QORMathPoint corners[3]) { return _position(_keys[item], corners); }) {}
  QORPolyTriangleKDTree(const QORPolyTriangleKDTree&) = delete;
  QORPolyTriangleKDTree& operator=(const QORPolyTriangleKDTree&) = delete;

  void SetThreadMode(Poly::ThreadMode mode) { _mode = mode; }

  /// Builds the tree over keys that ascend. After a failure every call fails until the next `Build`.
  HRESULT Build(std::vector<Key> keys) {
    QOR_ASSERT(std::is_sorted(keys.begin(), keys.end()));
    _keys = std::move(keys);
    _nbBuilt = _keys.size();
    _laterItems.RemoveAll();
    _pending.RemoveAll();
    return _status = _tree.Build(static_cast<int>(_nbBuilt), _mode);
  }

  /// Notes that a triangle was or will be added, moved or removed. What became of it is seen at the `Update`.
  void NoteChange(const Key& key) { _pending.Insert(key); }
  bool IsUpToDate() const { return SUCCEEDED(_status) && _pending.IsEmpty(); }

  /// Applies the pending changes; S_FALSE when there were none.
  HRESULT Update() {
    if (FAILED(_status)) return _status;
    if (_pending.IsEmpty()) return S_FALSE;
    QORMathPoint corners[3];
    for (const Key& key : _pending) {
      if (_position(key, corners) < 0)
        Remove(key);
      else if (FAILED(_status = Insert(key)))
        return _status;
    }
    _pending.RemoveAll();
    return S_OK;
  }
  /// Splits the leaves that have grown too large. No change may be pending.
  void Rebuild() { _tree.Rebuild(_mode); }

  /// Puts a triangle into the tree at once, in place of an earlier one of that key.
  HRESULT Insert(const Key& key) {
    Remove(key);
    _laterItems.Update(key, static_cast<int>(_keys.size()));
    _keys.push_back(key);
    return _tree.Append();
  }
  void Remove(const Key& key) {
    if (const int item = FindItem(key); item >= 0) _tree.Remove(item);
  }

  /// Searches answer with items, whose keys this gives.
  const PolyOverlay::PieceTree& GetPieces() const { return _tree; }
  const Key& GetKey(int item) const { return _keys[item]; }
  /// Returns the item of a key, or -1 when it has none.
  int FindItem(const Key& key) const {
    int item = -1;
    if (const int* later = _laterItems.Find(key)) {
      item = *later;
    } else {
      const auto end = _keys.begin() + _nbBuilt, place = std::lower_bound(_keys.begin(), end, key);
      if (place != end && *place == key) item = static_cast<int>(place - _keys.begin());
    }
    return item < 0 || _tree.IsRemoved(item) ? -1 : item;
  }

 private:
  GetTrianglePosition _position;
  PolyOverlay::PieceTree _tree;
  Poly::ThreadMode _mode = Poly::CallingThread;
  HRESULT _status = E_FAIL;
  std::vector<Key> _keys;  ///< by item; a key that has changed has a new item each time
  std::size_t _nbBuilt = 0;
  Poly::Map<Key, int> _laterItems;  ///< the newest item of the keys that came after the build
  Poly::Set<Key> _pending;
};
