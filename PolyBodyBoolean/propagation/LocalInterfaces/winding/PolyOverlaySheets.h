#pragma once

#include <span>
#include <utility>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayOrientedTriangle.h"
#include "PolyOverlayPlainSheets.h"
#include "PolyThreadMode.h"

namespace PolyOverlay {

/// The sheets of all faces of an overlay under one numbering, from 0. An untouched face of one piece is a
/// sheet as a whole. Other untouched faces become touched ones: of several shells in a face one may lie
/// inside another operand and one outside, so their triangles have to speak for themselves.
class OverlaySheets {
 public:
  using Face = QORPolyOverlayFace;
  static constexpr int NoSheet = PlainSheets::NoSheet;

  /// The filter is asked with the triangle 0 for an untouched face. `hasToSeeBorders`: an untouched face that
  /// ends without an edge becomes a touched one, too.
  void Build(QORPolyBodyOverlay& overlay, Poly::FunctionRef<bool(Face*, int triangle)> accepts,
             bool hasToSeeBorders, Poly::ThreadMode mode);

  int GetCount() const { return static_cast<int>(_first.size()); }
  /// `NoSheet` for a triangle that is not accepted.
  int Find(const Face* face, int triangle) const;
  /// The lowest triangle of the sheet; 0 stands for a whole face.
  std::pair<Face*, int> GetFirst(int sheet) const { return _first[sheet]; }
  /// In ascending number, or just 0 for a whole face.
  std::span<const int> GetTriangles(int sheet) const;

  /// Visits the accepted triangles around each bar at which sheets end, once. Of an edge between whole faces
  /// it visits one bar, since nothing touches it.
  void ForEachBar(Poly::FunctionRef<void(std::span<const OrientedTriangle>)> visit) const;

  /// By the id of the face, for those that are not taken as a whole.
  std::vector<PlainBars> plainBars;

 private:
  std::vector<PlainSheets> _sheets;  ///< by the id of the face, the same
  std::vector<int> _numbers;         ///< by the id of the face, of its first sheet
  std::vector<std::pair<Face*, int>> _first;
};

}  // namespace PolyOverlay
