#pragma once

#include <algorithm>
#include <array>
#include <vector>

#include "PolySortUnique.h"
#include "QORPolyBodyCheckedEditor.h"

/// Short names that all files of the editor share.
namespace Poly::CheckedEditor {

using Editor = QORPolyBodyCheckedEditor::Impl;
using Point = QORPolyBodyCheckedEditor::Handle<0>;
using Triangle = QORPolyBodyCheckedEditor::Handle<2>;
using Bar = QORPolyBodyCheckedEditor::Bar;
using PositionOnTriangle = QORPolyBodyCheckedEditor::PositionOnTriangle;
template <class Element>
using IteratorPtr = QORPolyBodyCheckedEditor::IteratorPtr<Element>;
using Poly::SortUnique;

/// The points of a triangle, in its order, and where they lie.
using Triple = std::array<Point, 3>;
using Positions = std::array<QORMathPoint, 3>;

/// A vertex or a triangle of the mesh of a face. A point has a place in each face that shares it.
struct Place {
  int index = 0;
  QORPolyFace* face = nullptr;

  bool operator==(const Place&) const = default;
};

/// A triangle with all that it takes to make it again.
struct TriangleRecord {
  Triangle triangle;
  Triple points;
  QORPolyFace* face = nullptr;
  std::array<int, 3> corners = {};  ///< the points as vertices of the face's mesh
};

/// Returns the normalised bar.
inline Bar MakeBar(Point p, Point q) { return p < q ? Bar(p, q) : Bar(q, p); }
inline Bar Normalized(const Bar& bar) { return MakeBar(bar.first, bar.second); }
inline Bar Reversed(const Bar& bar) { return {bar.second, bar.first}; }
/// Returns side k as it lies in the triangle.
inline Bar GetSide(const Triple& points, int k) { return {points[k], points[(k + 1) % 3]}; }
/// Returns 3 when the point is no corner.
inline int FindCorner(const Triple& points, Point point) {
  return static_cast<int>(std::find(points.begin(), points.end(), point) - points.begin());
}
inline bool Holds(const Triple& points, Point point) { return FindCorner(points, point) < 3; }
inline Triple Sorted(Triple points) {
  std::sort(points.begin(), points.end());
  return points;
}

/// Returns the ends of the bars, each once, in ascending order.
inline std::vector<Point> GetEnds(const std::vector<Bar>& bars) {
  std::vector<Point> points;
  for (const Bar& bar : bars) points.insert(points.end(), {bar.first, bar.second});
  SortUnique(points);
  return points;
}

/// Walks over a list that it owns.
template <class Element>
class ListIterator final : public QORPolyBodyCheckedEditor::Iterator<Element> {
 public:
  explicit ListIterator(std::vector<Element> elements) : _elements(std::move(elements)) {}

  void Begin() override { _index = 0; }
  bool End() const override { return _index >= _elements.size(); }
  ListIterator& operator++() override {
    ++_index;
    return *this;
  }
  Element Get() const override { return End() ? Element() : _elements[_index]; }

 private:
  std::vector<Element> _elements;
  std::size_t _index = 0;
};

template <class Element>
IteratorPtr<Element> MakeIterator(std::vector<Element> elements) {
  return zul::MakeShared<ListIterator<Element>>(std::move(elements));
}

}  // namespace Poly::CheckedEditor
