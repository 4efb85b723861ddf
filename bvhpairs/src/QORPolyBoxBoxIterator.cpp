#include "QORPolyBoxBoxIterator.h"

#include <algorithm>

void QORPolyBoxBoxIterator::Side::Keep(const QORMathBox& other, double tolerance) {
  entries.clear();
  next = 0;
  for (std::size_t i = 0; i < boxes.size(); ++i)
    if (boxes[i].IsIntersecting(other, tolerance)) entries.push_back({0, 0, static_cast<int>(i)});
}

void QORPolyBoxBoxIterator::Side::Sort(int axis) {
  for (Entry& entry : entries)
    entry.low = boxes[entry.place].GetLow()[axis], entry.high = boxes[entry.place].GetHigh()[axis];
  std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
    return a.low != b.low ? a.low < b.low : a.place < b.place;
  });
}

void QORPolyBoxBoxIterator::Init(std::span<const QORMathBox> first, std::span<const QORMathBox> second,
                                 double tolerance) {
  _sides[0].boxes = first;
  _sides[1].boxes = second;
  _tolerance = tolerance;
  // The shorter list first: what is near it may be nothing.
  const int shorter = first.size() <= second.size() ? 0 : 1;
  QORMathBox around;
  for (const QORMathBox& box : _sides[shorter].boxes) around.AddInside(box);
  Side &few = _sides[shorter], &many = _sides[1 - shorter];
  many.Keep(around, tolerance);
  around.SetEmpty();
  for (const Side::Entry& entry : many.entries) around.AddInside(many.boxes[entry.place]);
  few.Keep(around, tolerance);
  Start(around);
}

void QORPolyBoxBoxIterator::Init(const QORMathBox& aroundFirst, const QORMathBox* first, int nbFirst,
                                 const QORMathBox& aroundSecond, const QORMathBox* second, int nbSecond,
                                 double tolerance) {
  _sides[0].boxes = std::span(first, first ? std::max(nbFirst, 0) : 0);
  _sides[1].boxes = std::span(second, second ? std::max(nbSecond, 0) : 0);
  _tolerance = tolerance;
  _sides[0].Keep(aroundSecond, tolerance);
  _sides[1].Keep(aroundFirst, tolerance);
  QORMathBox around;
  for (const Side::Entry& entry : _sides[0].entries) around.AddInside(first[entry.place]);
  Start(around);
}

void QORPolyBoxBoxIterator::Start(const QORMathBox& around) {
  // Boxes are told apart best along the axis on which they are spread most.
  const QORMathVector size = around.GetDiagonal();
  const int axis = size.x >= size.y && size.x >= size.z ? 0 : size.y >= size.z ? 1 : 2;
  for (Side& side : _sides) side.Sort(axis);
  _done = false;
  Turn();
  Search();
}

void QORPolyBoxBoxIterator::Turn() {
  const Side &a = _sides[0], &b = _sides[1];
  _done = a.next == a.entries.size() || b.next == b.entries.size();
  if (_done) return;
  _turn = b.entries[b.next].low < a.entries[a.next].low ? 1 : 0;
  _partner = _sides[1 - _turn].next;
}

void QORPolyBoxBoxIterator::Search() {
  for (; !_done; Turn()) {
    Side& mine = _sides[_turn];
    const Side& other = _sides[1 - _turn];
    const Side::Entry& box = mine.entries[mine.next];
    for (; _partner < other.entries.size() && other.entries[_partner].low <= box.high + _tolerance;
         ++_partner)
      if (mine.boxes[box.place].IsIntersecting(other.boxes[other.entries[_partner].place], _tolerance))
        return;
    ++mine.next;
  }
}

int QORPolyBoxBoxIterator::GetCurrentPair(int& first, int& second) const {
  if (_done) return -1;
  const int mine = _sides[_turn].entries[_sides[_turn].next].place;
  const int other = _sides[1 - _turn].entries[_partner].place;
  first = _turn == 0 ? mine : other;
  second = _turn == 0 ? other : mine;
  return 0;
}
