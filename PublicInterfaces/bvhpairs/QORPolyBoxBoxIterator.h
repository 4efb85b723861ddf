#pragma once

#include <span>
#include <vector>

#include "QORMathBox.h"

/// Walk over the pairs of boxes, one from each of two lists, that come within a tolerance of each other:
///
///     for (QORPolyBoxBoxIterator pair(boxes, otherBoxes, tolerance); !pair.IsDone(); pair.Next()) {
///       int i, j;
///       pair.GetCurrentPair(i, j);
///     }
///
/// Each pair comes once, in the order of the first list, then of the second. Where more than 500 boxes lie
/// near the other list, they are sorted into cells, and the pairs come cell by cell.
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
    ++_second;
    Search();
  }

 private:
  /// Some boxes of a list, by their positions there, and the box around them.
  struct Cell {
    QORMathBox around;
    std::vector<int> places;

    void Clear() { around.SetEmpty(), places.clear(); }
    void Add(const QORMathBox& box, int place) { around.AddInside(box), places.push_back(place); }
  };
  /// What is left of one list: the boxes that meet the box around the other list.
  struct Side {
    std::span<const QORMathBox> boxes;
    Cell kept;
    std::vector<Cell> coarse;  ///< 2 x 2 x 2 cells over the box around the list; only their boxes count
    std::vector<Cell> fine;    ///< each coarse cell split the same way, eight in a row

    void Keep(const QORMathBox& other, double tolerance);
    void FillCells(const QORMathBox& around);
  };

  /// The cell of one side whose boxes are being paired.
  const Cell& GetCell(int side) const {
    return _usesCells ? _sides[side].fine[_fine[side]] : _sides[side].kept;
  }
  /// Goes on to the next two cells that are close.
  void FindCells();
  /// Goes on to the next pair that is close, from the current one on.
  void Search();

  Side _sides[2];
  double _tolerance = 0;
  int _cells = 0;     ///< counts the pairs of cells: coarse ones of the two sides, then fine ones
  int _fine[2] = {};  ///< the two fine cells whose boxes are being paired
  std::size_t _first = 0, _second = 0;  ///< positions in them
  bool _usesCells = false, _done = true;
};
