/*
 * Finds the pairs of boxes, one from each of two lists, that intersect within a tolerance. Init
 * drops the boxes that are not near the other list and, if more than 500 remain in all, sorts both
 * sides into grids of 4 x 4 x 4 cells. Search moves the position (_cells, _first, _second) on to a
 * pair that intersects, and turns to FindCells whenever two cells are used up. GetCurrentPair only
 * reads that position.
 */
#include "QORPolyBoxBoxIterator.h"

#include <algorithm>

namespace {

constexpr std::size_t MostWithoutCells = 500;
constexpr int NbOctants = 8;
constexpr int NbPairsOfOctants = NbOctants * NbOctants;
constexpr int NbPairsOfCells = NbPairsOfOctants * NbPairsOfOctants;

}  // namespace

void QORPolyBoxBoxIterator::Side::Keep(const QORMathBox& other, double tolerance) {
  kept.Clear();
  for (std::size_t i = 0; i < boxes.size(); ++i)
    if (boxes[i].IsIntersecting(other, tolerance)) kept.Add(boxes[i], static_cast<int>(i));
}

// A box belongs to the cell of its centre. Bit k of an octant's number says on which side it lies along axis
// k.
void QORPolyBoxBoxIterator::Side::FillCells(const QORMathBox& around) {
  constexpr double Margin = 0.01;
  constexpr int NbCellsPerAxis = 4;
  QORMathBox grid = around;
  // Gives boxes whose centres lie in one plane a grid with some thickness, so that the division by
  // the cell size below does not meet a zero.
  grid.Inflate(Margin);
  const QORMathVector size = grid.GetDiagonal() / NbCellsPerAxis;

  coarse.resize(NbOctants);
  fine.resize(NbPairsOfOctants);
  for (Cell& cell : coarse) cell.Clear();
  for (Cell& cell : fine) cell.Clear();
  for (const int place : kept.places) {
    const QORMathVector centre = boxes[place].GetBoxCenter() - grid.GetLow();
    int coarseOctant = 0, fineOctant = 0;
    for (int axis = 0; axis < 3; ++axis) {
      // Far from the origin the margin is lost in rounding, and a centre can come out beyond the last cell.
      const double index = centre[axis] / size[axis];
      // Clamped before the cast, because a double too large for an int has no defined conversion.
      // With cells of size 2, a centre at 5 has index 2.5 and cell 2, which sets the coarse bit
      // and not the fine one; cell 3 sets both.
      const int cell = index >= NbCellsPerAxis - 1 ? NbCellsPerAxis - 1
                       : index > 0                 ? static_cast<int>(index)
                                                   : 0;
      coarseOctant |= cell / 2 << axis;
      fineOctant |= cell % 2 << axis;
    }
    // The bounds grow by the whole box, which may stick out of its grid cell. So each box can be
    // in one cell only, and no pair comes twice.
    coarse[coarseOctant].around.AddInside(boxes[place]);
    fine[coarseOctant * NbOctants + fineOctant].Add(boxes[place], place);
  }
}

void QORPolyBoxBoxIterator::Init(std::span<const QORMathBox> first, std::span<const QORMathBox> second,
                                 double tolerance) {
  QORMathBox around[2];
  for (const QORMathBox& box : first) around[0].AddInside(box);
  for (const QORMathBox& box : second) around[1].AddInside(box);
  Init(around[0], first.data(), static_cast<int>(first.size()), around[1], second.data(),
       static_cast<int>(second.size()), tolerance);
}

void QORPolyBoxBoxIterator::Init(const QORMathBox& aroundFirst, const QORMathBox* first, int nbFirst,
                                 const QORMathBox& aroundSecond, const QORMathBox* second, int nbSecond,
                                 double tolerance) {
  Side &a = _sides[0], &b = _sides[1];
  // A null list or a negative count becomes an empty list. The boxes are viewed in place, so the
  // caller must keep them while the iterator is in use.
  a.boxes = std::span(first, first ? std::max(nbFirst, 0) : 0);
  b.boxes = std::span(second, second ? std::max(nbSecond, 0) : 0);
  _tolerance = tolerance;
  _first = _second = 0;
  // Holds for the early return below, which leaves no current pair.
  _done = true;

  // The shorter list first: what is near the other may be nothing.
  const bool startsWithFirst = a.boxes.size() <= b.boxes.size();
  for (const bool isFirst : {startsWithFirst, !startsWithFirst}) {
    Side& side = isFirst ? a : b;
    side.Keep(isFirst ? aroundSecond : aroundFirst, tolerance);
    if (side.kept.places.empty()) return;
  }

  _done = false;
  _usesCells = a.kept.places.size() + b.kept.places.size() > MostWithoutCells;
  if (_usesCells) {
    a.FillCells(aroundFirst);
    b.FillCells(aroundSecond);
    // FindCells steps before it looks, so this makes it start at pair 0.
    _cells = -1;
    FindCells();
  }
  Search();
}

void QORPolyBoxBoxIterator::FindCells() {
  _done = true;
  // Without cells there is just one pair of lists, and Search has been through it.
  if (!_usesCells) return;
  const Side &a = _sides[0], &b = _sides[1];
  for (++_cells; _cells < NbPairsOfCells; ++_cells) {
    const int coarsePair = _cells / NbPairsOfOctants, finePair = _cells % NbPairsOfOctants;
    const int coarseOfFirst = coarsePair / NbOctants, coarseOfSecond = coarsePair % NbOctants;
    if (finePair == 0 &&
        !a.coarse[coarseOfFirst].around.IsIntersecting(b.coarse[coarseOfSecond].around, _tolerance)) {
      // Skips all 64 fine pairs of two coarse cells that are apart: from 128 to 191, and the loop
      // goes on at 192.
      _cells += NbPairsOfOctants - 1;
      continue;
    }
    _fine[0] = coarseOfFirst * NbOctants + finePair / NbOctants;
    _fine[1] = coarseOfSecond * NbOctants + finePair % NbOctants;
    if (!GetCell(0).around.IsIntersecting(GetCell(1).around, _tolerance)) continue;
    _first = _second = 0;
    _done = false;
    return;
  }
}

// Tests the present position first, so _second must be moved on before a call that is to find the
// next pair.
void QORPolyBoxBoxIterator::Search() {
  for (; !_done; FindCells()) {
    const Cell &firstCell = GetCell(0), &secondCell = GetCell(1);
    const std::vector<int>&firsts = firstCell.places, &seconds = secondCell.places;
    for (; _first < firsts.size(); ++_first, _second = 0) {
      const QORMathBox& box = _sides[0].boxes[firsts[_first]];
      // Only for a box that is new: with _second above 0 the search resumes in the middle of a
      // row, where this test has been passed.
      if (_second == 0 && !box.IsIntersecting(secondCell.around, _tolerance)) continue;
      for (; _second < seconds.size(); ++_second)
        if (box.IsIntersecting(_sides[1].boxes[seconds[_second]], _tolerance)) return;
    }
  }
}

int QORPolyBoxBoxIterator::GetCurrentPair(int& first, int& second) const {
  if (_done) return -1;
  // The numbers are places in the lists given to Init, not in the cells.
  first = GetCell(0).places[_first];
  second = GetCell(1).places[_second];
  return 0;
}
