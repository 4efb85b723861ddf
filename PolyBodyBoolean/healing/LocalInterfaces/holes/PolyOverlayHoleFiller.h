#pragma once

#include <map>

#include "PolyOverlayHoleCycles.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyOverlayFillHoleOptions.h"
#include "QORProgressCallback.h"

namespace PolyOverlay {

/// A fill that doubles the sheet at whose border it ends has nearly the same area: they differ by less than
/// this factor.
inline constexpr double SimilarAreas = 1.1;

/// Fills holes of an overlay into one mesh, and leaves it to the caller to tie that to the overlay. Fills
/// that are too large, or that would only double a sheet, are dropped. Two fills that have a tip in common
/// share its vertex.
///
/// The mesh is made with the first fill when it is null; it may also be that of an overlay face. The answer
/// is S_FALSE when no method has filled some hole.
class HoleFiller {
 public:
  using Mesh = zul::SharedPtr<QORPolyMeshImpl>;

  explicit HoleFiller(QORPolyBodyOverlay& overlay) : _overlay(overlay) {}

  void SetOptions(const QORPolyOverlayFillHoleOptions& options) { _options = options; }
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }

  HRESULT FillAllHoles(Mesh& output);
  /// Fills the cycles that these bars make; those of the first set are the free borders.
  HRESULT FillHolesAlongBars(const TipPairSet& borders, const TipPairSet& others, Mesh& output);
  HRESULT FillCycles(const std::vector<HoleCycle>& cycles, Mesh& output);

  /// The vertex of the output for each tip on the border of a fill.
  void CopyTipVertexMap(std::map<Tip, int>& target) const { target = _vertexOfTip; }

 private:
  /// Gives cycles that lie in one plane a common lid, if they neither cross nor touch.
  HRESULT FillFlatFaces(const std::vector<HoleCycle>& cycles, std::vector<bool>& areFilled, Mesh& output);
  HRESULT AddBoundaryVertices(const HoleCycle& cycle, QORPolyMeshImpl& fill,
                              std::vector<int>& vertices) const;
  bool IsWanted(const HoleCycle& cycle, const QORPolyMeshImpl& fill) const;
  HRESULT Append(const HoleCycle& cycle, const QORPolyMeshImpl& fill, Mesh& output);

  QORPolyBodyOverlay& _overlay;
  QORPolyOverlayFillHoleOptions _options;
  zul::SharedPtr<QORProgressCallback> _progress;
  std::map<Tip, int> _vertexOfTip;
};

/// Merges the vertices of a fill with the tips for which they stand (see `CopyTipVertexMap`). A search would
/// find these contacts, too, but not those of triangles without area.
HRESULT ConnectFillToBars(QORPolyBodyOverlay& overlay, const std::map<Tip, int>& vertices,
                          QORPolyOverlayFace* fill);

}  // namespace PolyOverlay
