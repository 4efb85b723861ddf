#pragma once

#include <cstdint>
#include <vector>

#include "PolyOverlayForward.h"
#include "QORResult.h"

namespace PolyOverlay {

/// The bars of one cell. It numbers pairs of vertices on demand, from 1, and keeps the record of each number.
/// A number is never given twice.
class BarTable {
 public:
  struct Entry {
    int low = 0, high = 0;  ///< the vertices; both 0 when the number is not in use
    QORPolyOverlayBar* bar = nullptr;
    int nextInBucket = 0;
  };

  int Find(int a, int b) const;        ///< 0 when the pair has no number
  int FindOrAdd(int a, int b);         ///< 0 unless these are two different vertices
  HRESULT Remove(int number);          ///< S_FALSE when the number is not in use
  const Entry* Get(int number) const;  ///< null when the number is not in use
  /// Returns false when the number is not in use.
  bool SetBar(int number, QORPolyOverlayBar* bar);
  /// The records in the order of their numbers.
  std::vector<QORPolyOverlayBar*> GetBars() const;

 private:
  std::size_t GetBucket(int low, int high) const;
  void Link(int number);

  std::vector<int> _buckets;    ///< the first number in each, or 0; their count is a power of two
  std::vector<Entry> _entries;  ///< number n at n - 1
};

}  // namespace PolyOverlay
