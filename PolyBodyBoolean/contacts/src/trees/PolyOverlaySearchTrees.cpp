/*
 * Gives an overlay its three search trees: for triangles, for edge bars and for tips. The overlay
 * owns each tree through an index slot, and the typed getters recover it with a dynamic_cast,
 * which yields null when the slot is empty or holds another kind of index. BuildKDTrees uses that
 * null to choose between refreshing a tree and making a new one.
 */
#include "PolyOverlaySearchTrees.h"

#include "QORPolyBodyOverlay.h"

namespace PolyOverlay {

namespace {

HRESULT BuildEdgeBarKDTree(QORPolyBodyOverlay& overlay, double tolerance) {
  overlay.SetEdgeBarIndex(std::make_unique<EdgeBarKDTree>(overlay, tolerance));
  return GetEdgeBarKDTree(overlay)->Build();
}

}  // namespace

HRESULT BuildTriangleKDTree(QORPolyBodyOverlay& overlay, double tolerance) {
  overlay.SetTriangleIndex(std::make_unique<QORPolyOverlayTriangleKDTree>(overlay));
  QORPolyOverlayTriangleKDTree* tree = GetTriangleKDTree(overlay);
  tree->SetThreadMode(overlay.GetThreadMode());
  // BuildKDTrees later compares this value to decide whether the tree can be reused.
  tree->SetTolerance(tolerance);
  return tree->BuildAll();
}

HRESULT BuildTipKDTree(QORPolyBodyOverlay& overlay) {
  overlay.SetTipIndex(std::make_unique<QORPolyOverlayTipKDTree>(overlay));
  GetTipKDTree(overlay)->SetThreadMode(overlay.GetThreadMode());
  return GetTipKDTree(overlay)->Build();
}

HRESULT BuildKDTrees(QORPolyBodyOverlay& overlay, double tolerance) {
  QORPolyOverlayTriangleKDTree* triangles = GetTriangleKDTree(overlay);
  // Reuse needs exactly the same tolerance: a tree made with 0.01 is refreshed for 0.01 but
  // replaced for 0.02.
  HRESULT code = triangles && triangles->GetTolerance() == tolerance
                     ? triangles->Build(ApplyChangesAndRebuild)
                     : BuildTriangleKDTree(overlay, tolerance);
  EdgeBarKDTree* bars = GetEdgeBarKDTree(overlay);
  // Runs even if the triangle tree has failed; the failure is kept in the code.
  code =
      FirstFailure(code, bars && bars->GetTolerance() == tolerance ? bars->Update(ApplyChangesAndRebuild)
                                                                   : BuildEdgeBarKDTree(overlay, tolerance));
  // An existing tip tree is left alone, because its observer follows the edits.
  if (!GetTipKDTree(overlay)) code = FirstFailure(code, BuildTipKDTree(overlay));
  return FAILED(code) ? E_FAIL : S_OK;
}

QORPolyOverlayTriangleKDTree* GetTriangleKDTree(const QORPolyBodyOverlay& overlay) {
  return dynamic_cast<QORPolyOverlayTriangleKDTree*>(overlay.GetTriangleIndex());
}

EdgeBarKDTree* GetEdgeBarKDTree(const QORPolyBodyOverlay& overlay) {
  return dynamic_cast<EdgeBarKDTree*>(overlay.GetEdgeBarIndex());
}

QORPolyOverlayTipKDTree* GetTipKDTree(const QORPolyBodyOverlay& overlay) {
  return dynamic_cast<QORPolyOverlayTipKDTree*>(overlay.GetTipIndex());
}

}  // namespace PolyOverlay
