#pragma once

#include <span>
#include <vector>

#include "PolyFunctionRef.h"
#include "PolyOverlayPlainBars.h"

namespace PolyOverlay {

/// The *sheets* of a face: its accepted triangles, parted into the pieces that hang together by plain bars.
/// The same region of space lies on one side of a whole sheet. Sheets are numbered from 0.
class PlainSheets {
 public:
  static constexpr int NoSheet = -1;

  bool IsBuilt() const { return !_sheetOf.empty(); }
  void Build(const QORPolyOverlayFace& face, const PlainBars& bars,
             Poly::FunctionRef<bool(int triangle)> accepts);

  int GetNbSheets() const { return static_cast<int>(_starts.size()) - 1; }
  /// `NoSheet` for a triangle that is not accepted, and for the number 0.
  int GetSheet(int triangle) const { return _sheetOf[triangle]; }
  /// In ascending number.
  std::span<const int> GetTriangles(int sheet) const {
    return {_triangles.data() + _starts[sheet], _triangles.data() + _starts[sheet + 1]};
  }

 private:
  std::vector<int> _sheetOf;    ///< by triangle
  std::vector<int> _triangles;  ///< sheet after sheet
  std::vector<int> _starts;     ///< of each sheet in `_triangles`, and their end
};

}  // namespace PolyOverlay
