#pragma once

#include <span>
#include <vector>

#include "QORMathBox.h"

/// Walk over the pairs of boxes, one from each of two lists, that come within a tolerance of each other. Each
/// pair comes once, in an order that depends on the boxes alone:
///
///     for (QORPolyBoxBoxIterator pair(first, second, tolerance); !pair.IsDone(); pair.Next())
///       pair.GetCurrentPair(i, j);
class QOR_EXPORT QORPolyBoxBoxIterator {
 public:
  QORPolyBoxBoxIterator() = default;
  QORPolyBoxBoxIterator(std::span<const QORMathBox> first, std::span<const QORMathBox> second,
                        double tolerance = 0.0) {
    Init(first, second, tolerance);
  }
  QORPolyBoxBoxIterator(const QORMathBox& aroundFirst, const QORMathBox* first, int nbFirst,
                        const QORMathBox& aroundSecond, const QORMathBox* second, int nbSecond,
                        double tolerance) {
    Init(aroundFirst, first, nbFirst, aroundSecond, second, nbSecond, tolerance);
  }

  /// Starts again on other lists, in the same memory. The lists must stay until the walk is over.
  void Init(std::span<const QORMathBox> first, std::span<const QORMathBox> second, double tolerance = 0.0);

  /// The same for who knows a box around each list. A list that is null has no boxes.
  void Init(const QORMathBox& aroundFirst, const QORMathBox* first, int nbFirst,
            const QORMathBox& aroundSecond, const QORMathBox* second, int nbSecond, double tolerance);
  /// Ends the walk and gives the memory back.
  void Reset() { *this = {}; }

  bool IsDone() const { return _done; }
  /// Positions in the two lists, from 0. -1 when the walk is over, else 0.
  int GetCurrentPair(int& first, int& second) const;
  void Next() {
    ++_partner;
    Search();
  }

 private:
  /// What is left of one list: the boxes that meet the box around the other list, by their lower limit along
  /// the axis of the sweep.
  struct Side {
    struct Entry {
      double low, high;
      int place;
    };
    std::span<const QORMathBox> boxes;
    std::vector<Entry> entries;
    std::size_t next = 0;  ///< the first that has not been paired with all that begin after it

    void Keep(const QORMathBox& other, double tolerance);
    void Sort(int axis);
  };

  /// Begins to pair what both sides have kept, which lies about that box.
  void Start(const QORMathBox& around);
  /// Goes on with the box that begins first, of either side.
  void Turn();
  /// To the next pair that is close, from this one on.
  void Search();

  Side _sides[2];
  double _tolerance = 0;
  int _turn = 0;             ///< the side whose box is being paired
  std::size_t _partner = 0;  ///< with which entry of the other side
  bool _done = true;
};
