#pragma once

#include <atomic>
#include <deque>
#include <vector>

#include "PolyMap.h"
#include "QORBVHTree.h"
#include "QORMathTransformation.h"
#include "QORPolyInterfWarningList.h"
#include "QORPolyInterferenceList.h"

/// Two objects whose boxes meet, and what a thread has found about them.
struct PositionnedTreeCouple {
  struct Object {
    QORBVHTree* tree;
    QORMathTransformation position;
    int id;
    int countIndex = 0;  ///< of its tree in the list
  };
  Object objects[2];
  double tolerance;  ///< within which the boxes are known to meet

  HRESULT code = S_OK;  ///< S_FALSE when the run is to end here
  zul::SharedPtr<QORPolyInterferenceList> interferences{};
  zul::SharedPtr<QORPolyInterfWarningList> warnings{};
};

/// The couples of a run in the order in which they were found. It counts for each tree how many of them still
/// wait, so that a thread knows when to drop its copies. One thread fills it; then any number may take
/// couples.
class PositionnedTreeCoupleList {
 public:
  void AppendPair(PositionnedTreeCouple couple) {
    for (PositionnedTreeCouple::Object& object : couple.objects) {
      if (!_countIndices.Locate(object.tree, object.countIndex)) {
        object.countIndex = static_cast<int>(_pending.size());
        _pending.emplace_back(0);
        _countIndices.Insert(object.tree, object.countIndex);
      }
      ++_pending[object.countIndex];
    }
    _couples.push_back(std::move(couple));
  }
  /// Hands a couple to the thread that will work on it; it stays in the list.
  PositionnedTreeCouple& PopTreePair(std::size_t index) {
    for (const PositionnedTreeCouple::Object& object : _couples[index].objects) --_pending[object.countIndex];
    return _couples[index];
  }
  bool IsPending(int countIndex) const { return _pending[countIndex] > 0; }

  std::size_t Size() const { return _couples.size(); }
  const PositionnedTreeCouple& operator[](std::size_t index) const { return _couples[index]; }
  void FlushRemainingPairs() {
    _couples.clear();
    _countIndices.RemoveAll();
    _pending.clear();
  }

 private:
  std::vector<PositionnedTreeCouple> _couples;
  Poly::Map<const QORBVHTree*, int> _countIndices;
  std::deque<std::atomic<int>> _pending;
};
