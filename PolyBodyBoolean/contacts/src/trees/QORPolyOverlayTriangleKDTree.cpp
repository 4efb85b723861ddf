/*
 * Finds the triangles of an overlay near a triangle or below a point. Unlike a tree that follows
 * each edit at once, this one only has changes noted by its observer, and Build applies them
 * together. Queries therefore fail with E_FAIL until the tree is up to date. Each triangle is
 * filed under the index of its operand, which lets a query leave out one operand. A tree made by
 * BuildAround has no observer and covers only the neighbourhood of the given triangles.
 */
#include "QORPolyOverlayTriangleKDTree.h"

#include "PolyOverlayCellEditObserver.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeySet.h"
#include "PolyOverlayNearbyTriangles.h"
#include "PolyOverlayTriangleStateTable.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

using namespace PolyOverlay;

class QORPolyOverlayTriangleKDTree::Observer final : public CellEditObserver {
 public:
  explicit Observer(QORPolyOverlayTriangleKDTree& tree) : _owner(tree) {
    _owner._overlay.AddCellObserver(this);
  }
  ~Observer() override { _owner._overlay.RemoveCellObserver(this); }

  void ReactToAddTriangle(QORPolyOverlayFace* face, int triangle) override { Note(face, triangle); }
  void PrepareToRemoveTriangle(QORPolyOverlayFace* face, int triangle) override { Note(face, triangle); }
  // The two triangle numbers change places here: an update names the former one first, a rename
  // the new one.
  void ReactToUpdateTriangle(QORPolyOverlayFace* face, int formerTriangle, int triangle, int, int) override {
    ReactToRenameTriangle(face, triangle, formerTriangle);
  }
  // Both numbers are noted, because the old one may have lost its triangle and the new one has
  // gained one.
  void ReactToRenameTriangle(QORPolyOverlayFace* face, int triangle, int formerTriangle) override {
    Note(face, formerTriangle);
    Note(face, triangle);
  }
  void ReactToTriangleChange(QORPolyOverlayFace* face, int triangle) override { Note(face, triangle); }

 private:
  // A negative filter lets all operands through; otherwise changes to other operands are dropped,
  // to match the keys that BuildAll collects.
  void Note(const QORPolyOverlayFace* face, int triangle) {
    if (_owner._operandFilter < 0 || face->operand->index == _owner._operandFilter)
      _owner._tree.NoteChange({face->id, triangle});
  }

  QORPolyOverlayTriangleKDTree& _owner;
};

QORPolyOverlayTriangleKDTree::QORPolyOverlayTriangleKDTree(QORPolyBodyOverlay& overlay)
    : _overlay(overlay), _tree([this](const Triangle& triangle, QORMathPoint corners[3]) {
        return GetTrianglePosition(triangle, corners);
      }) {}

QORPolyOverlayTriangleKDTree::~QORPolyOverlayTriangleKDTree() = default;

/// Returns the index of the triangle's operand, or -1 when it has no place in the tree.
int QORPolyOverlayTriangleKDTree::GetTrianglePosition(const Triangle& key, QORMathPoint corners[3]) const {
  const QORPolyOverlayFace* face = _overlay.GetFace(key.cellId);
  if (!face || FAILED(face->mesh->GetTrianglePoints(key.triangle, corners[0], corners[1], corners[2])))
    return -1;
  // Applies only after ExcludeOverlappingTriangles; a face without states has nothing to exclude.
  if (_excludesAbsorbed && face->states && face->states->GetActiveFlag(key.triangle)) return -1;
  return face->operand->index;
}

HRESULT QORPolyOverlayTriangleKDTree::BuildAll() {
  // Replaces any earlier observer, so that edits from here on are noted.
  _observer = std::make_unique<Observer>(*this);
  _excludesAbsorbed = false;
  std::vector<Triangle> keys = _operandFilter < 0
                                   ? OverlayFaceIterator(_overlay)
                                   : OperandFaceCellIterator(_overlay.GetOperand(_operandFilter));
  // The check takes one pass and saves the sort when the keys already come in order.
  if (!std::is_sorted(keys.begin(), keys.end())) std::sort(keys.begin(), keys.end());
  return _tree.Build(std::move(keys));
}

HRESULT QORPolyOverlayTriangleKDTree::BuildAround(std::span<const Triangle> triangles) {
  // Later edits are not noted, so the tree stays a picture of this moment.
  _observer.reset();
  _excludesAbsorbed = false;
  return _tree.Build(CollectNearbyTriangles(_overlay, triangles));
}

// Applies the noted changes in any mode, but rebuilds the tree only for ApplyChangesAndRebuild and
// only if the changes went in without failure.
HRESULT QORPolyOverlayTriangleKDTree::Build(unsigned mode) {
  const HRESULT code = _tree.Update();
  if (FAILED(code) || mode != ApplyChangesAndRebuild) return code;
  _tree.Rebuild();
  return S_OK;
}

HRESULT QORPolyOverlayTriangleKDTree::ExcludeOverlappingTriangles() {
  // Set before anything else, so that GetTrianglePosition also turns away flagged triangles that
  // are noted later. It stays in force until BuildAll or BuildAround clears it.
  _excludesAbsorbed = true;
  for (const QORPolyOverlayTriangle* triangle : _overlay.Triangles()) {
    const QORPolyOverlayFace* face = triangle->GetFace();
    if (face->states && face->states->GetActiveFlag(triangle->index)) _tree.Remove(Triangle(triangle));
  }
  return Build(ApplyChangesAndRebuild);
}

// The tree keeps its content, but edits made after this are no longer noted.
void QORPolyOverlayTriangleKDTree::ReleaseObserver() { _observer.reset(); }

// The search returns item numbers of the tree; this turns them into triangle keys in the same
// order.
void QORPolyOverlayTriangleKDTree::FillKeys(Candidates& candidates) const {
  candidates.keys.clear();
  for (const int item : candidates.found.items) candidates.keys.push_back(_tree.GetKey(item));
}

HRESULT QORPolyOverlayTriangleKDTree::FindCandidates(const QORMathPoint triangle[3], double distance,
                                                     int skippedOperand, Candidates& candidates) const {
  if (!_tree.IsUpToDate()) return E_FAIL;
  // With more operands than groups, an operand cannot count on a group of its own, and masking one
  // could hide others. All groups are then searched, so the result may contain triangles of the
  // skipped operand, and callers must be ready for them.
  const bool hasOwnGroup = skippedOperand >= 0 && _overlay.GetNbOperands() <= NbGroups;
  // The search distance grows by the tolerance of the tree: 0.5 with a tolerance of 0.01 searches
  // within 0.51.
  _tree.GetPieces().FindNear(triangle, distance + _tolerance,
                             hasOwnGroup ? ~MaskOfGroup(skippedOperand) : AllGroups, candidates.found);
  FillKeys(candidates);
  return S_OK;
}

HRESULT QORPolyOverlayTriangleKDTree::FindCandidatesBelow(const QORMathPoint& point,
                                                          Candidates& candidates) const {
  if (!_tree.IsUpToDate()) return E_FAIL;
  _tree.GetPieces().FindBelow(point, candidates.found);
  FillKeys(candidates);
  return S_OK;
}

HRESULT QORPolyOverlayTriangleKDTree::GetElementsInRange(const QORMathPoint triangle[3], double distance,
                                                         KeySet<Triangle>& found) const {
  thread_local Candidates candidates;
  // The -1 skips no operand, so triangles of all groups are found.
  const HRESULT code = FindCandidates(triangle, distance, -1, candidates);
  for (const Triangle& key : candidates.keys) found.Insert(key);
  return code;
}

HRESULT QORPolyOverlayTriangleKDTree::GetElementsInRange(const QORMathPoint& point, double distance,
                                                         KeySet<Triangle>& found) const {
  // A point is searched as a triangle whose three corners coincide.
  const QORMathPoint corners[3] = {point, point, point};
  return GetElementsInRange(corners, distance, found);
}
