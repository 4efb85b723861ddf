/*
 * Simplifies a body and builds a mapping that ties the result to the unsimplified shape. The input
 * is copied, the copy gets editable geometry, and two further copies of it go into one shared
 * table of points. LayerDecimation removes points there pass by pass, after which the positions
 * are written back. The thinned body is then copied once more while an observer notes the new
 * numbers. The mapping needs those numbers as well as the table, so it comes last.
 */
#include "QORPolyBodySimplifiedParametrisationOperator.h"

#include <algorithm>

#include "QORMAPSVertexStar.h"
#include "QORPolyBodiesPositionMappingImpl.h"
#include "QORPolyBodyCopier.h"
#include "QORPolyBodyCopierIndicesObserver.h"
#include "QORPolyBodyEdits.h"

namespace {

using Points = QORMAPSPolyVertices;

/// Removes points in passes, those of the worst triangles first. The points of one pass are no neighbours,
/// and one that was refused waits for some passes.
class LayerDecimation {
 public:
  explicit LayerDecimation(Points& points) : _points(points) {
    for (int point = 0; point < points.Size(); ++point)
      if (!points[point].isFixed) _candidates.push_back(point);
  }

  HRESULT Run() {
    // Idle passes add up over the whole run and need not follow each other; the second one ends
    // it.
    constexpr int MostPasses = 10000, MostIdlePasses = 2;
    Select();
    for (int pass = 0, nbIdle = 0; pass < MostPasses && nbIdle < MostIdlePasses; ++pass) {
      if (FAILED(RunPass())) return E_FAIL;
      const bool isIdle =
          std::erase_if(_candidates, [&](int point) { return _points[point].isRemoved; }) == 0;
      // A refusal sets the lock to 3, and the countdown already runs after that same pass: 3, 2,
      // 1, 0 makes the point sit out two passes. A pass that removed nothing clears locks and
      // reasons instead, so the remaining candidates can be tried again.
      for (const int point : _candidates) {
        _points[point].lock = isIdle ? 0 : std::max(_points[point].lock - 1, 0);
        if (isIdle) _points[point].reason = Points::NoReason;
      }
      nbIdle += isIdle;
      if (!Select()) break;
    }
    return S_OK;
  }

 private:
  static constexpr int PassesAfterRefusal = 3;

  HRESULT RunPass() {
    for (const int point : _candidates) {
      if (_points[point].IsLocked()) continue;
      QORMAPSVertexStar star(_points, point);
      // A refusal is stored and the pass goes on, while a failed Commit ends the whole run.
      _points[point].reason = star.Prepare();
      if (_points[point].reason != Points::NoReason)
        _points[point].lock = PassesAfterRefusal;
      else if (const HRESULT result = star.Commit(); FAILED(result))
        return result;
    }
    return S_OK;
  }

  /// Sorts the candidates and locks the neighbours of those that are due. Returns whether there are any.
  bool Select() {
    // Stable, so that points of equal priority keep their order.
    std::stable_sort(_candidates.begin(), _candidates.end(),
                     [&](int a, int b) { return _points[a].priority < _points[b].priority; });
    bool hasSelected = false;
    for (const int number : _candidates) {
      Points::PolyVertex& point = _points[number];
      if (point.IsLocked()) continue;
      // These would only be refused again as long as nothing happens beside them.
      if (point.reason == Points::ChordExists || point.reason == Points::TooFewTriangles ||
          point.reason == Points::Feature) {
        point.lock = PassesAfterRefusal;
        continue;
      }
      hasSelected = true;
      // The neighbours come later in this loop or were passed over already, so no two of them are
      // due together. A lock of 1 lasts for the coming pass. The new reason replaces an older
      // ChordExists, TooFewTriangles or Feature, which lets the point be tried again now that
      // something happens beside it.
      for (const int neighbour : _points.GetNeighbours(number)) {
        _points[neighbour].lock = std::max(_points[neighbour].lock, 1);
        _points[neighbour].reason = Points::BesideSelected;
      }
    }
    return hasSelected;
  }

  Points& _points;
  std::vector<int> _candidates;
};

}  // namespace

// After a failure _mapping is null, though some of the bodies may already be set.
HRESULT QORPolyBodySimplifiedParametrisationOperator::Run() {
  _simplified = _projection = _clone = nullptr;
  _mapping = nullptr;
  if (!_input) return E_FAIL;
  QORPolyBodyCopier copier(QORPolyBodyCopier::Editable);
  const zul::SharedPtr<QORPolyBody> clone = copier.DoCopy(*_input);
  if (!clone || FAILED(Poly::SubstituteWithEditableGeometry(*clone))) return E_FAIL;
  _clone = clone;
  _simplified = copier.DoCopy(*clone);
  _projection = copier.DoCopy(*clone);
  if (!_simplified || !_projection) return E_FAIL;

  Points points;
  if (FAILED(points.Build(*_simplified, *_projection)) || FAILED(LayerDecimation(points).Run()) ||
      FAILED(points.WritePositions()))
    return E_FAIL;

  QORPolyBodyCopierIndicesObserver numbers;
  const zul::SharedPtr<QORPolyBody> compact = copier.DoCopy(*_simplified, nullptr, &numbers);
  if (!compact) return E_FAIL;
  // The mapping is also given the body before this last copy, so _simplified is replaced only
  // afterwards.
  _mapping = zul::MakeShared<QORPolyBodiesPositionMappingImpl>(*compact, *_projection, *_simplified, numbers,
                                                               points);
  _simplified = compact;
  return S_OK;
}

HRESULT QORPolyBodySimplifiedParametrisationOperator::GetCellMap(
    std::unique_ptr<QORMapOfPtrToPtr>& cells) const {
  if (!_simplified) return E_FAIL;
  cells = std::make_unique<QORMapOfPtrToPtr>();
  const auto enter = [&](const auto& ofInput) {
    // Copies keep their tags.
    for (const QORPolyCell* const cell : ofInput)
      cells->Insert(cell, _simplified->FindCell(cell->GetDimension(), cell->GetTag()));
  };
  enter(_input->GetVertices());
  enter(_input->GetEdges());
  enter(_input->GetFaces());
  enter(_input->GetVolumes());
  return S_OK;
}
