/*
 * Splits the accepted triangles of an overlay into patches that are joined across bars with
 * exactly two triangles. NumberTriangles gives the triangles consecutive numbers in key order,
 * tasks over the tips unite these numbers in shared disjoint sets, and FillPatches turns each set
 * into a patch record. The map in the layer first holds triangle numbers and is then overwritten
 * in place with patch ids. Both steps rest on the ascending order, as a patch is opened by its
 * smallest triangle. The public functions differ in the filters they pass and in whether patches
 * are merged afterwards.
 */
#include "PolyHWOPatches.h"

#include <algorithm>

#include "PolyComparePoints.h"
#include "PolyDisjointSets.h"
#include "PolyForEachRange.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentClusters.h"
#include "PolyOverlayPermanentTriangles.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyFacePlaces.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayOperand.h"

namespace Poly::HWO {

using namespace PolyOverlay;

namespace {

// Tips are handed out in ranges, so that the buffers of a query are reused for many of them.
constexpr std::size_t TipsOfPatchPerTask = 500;

/// The accepted triangles, numbered in the order of their keys. So the smallest member of a set of these
/// numbers is the smallest triangle of a patch, however the threads shared the work.
struct NumberedTriangles {
  // The two members are inverse to each other: keys[n] is the triangle whose entry in the map is
  // n.
  std::vector<Triangle> keys;
  QORMapFaceToMapIdTToIdPatch numbers;
};

/// By their ids.
std::vector<QORPolyOverlayFace*> CollectFaces(const QORPolyBodyOverlay& overlay, const CellPredicate& cells) {
  // A predicate made for one operand allows a shortcut through the faces of that operand. The
  // predicate is still applied to them below.
  std::vector<QORPolyOverlayFace*> faces =
      cells.operand ? std::vector(cells.operand->faces.begin(), cells.operand->faces.end())
                    : CollectFaceCells(overlay);
  std::erase_if(faces, [&](const QORPolyOverlayFace* face) { return cells && !cells(*face); });
  // Triangle keys begin with the cell id, so the faces must be in this order for the numbers to
  // follow the keys.
  std::ranges::sort(faces, {}, &QORPolyOverlayFace::id);
  return faces;
}

NumberedTriangles NumberTriangles(const QORPolyBodyOverlay& overlay, const CellPredicate& cells,
                                  const TriangleFilter& filter) {
  NumberedTriangles result;
  for (QORPolyOverlayFace* const face : CollectFaces(overlay, cells)) {
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (IsTriangleOneSided(face, triangle) || (filter && !filter(*face, triangle))) continue;
      // Must come before the key is appended, because the size of the list at this moment is the
      // number of the new triangle.
      SetPatchId(result.numbers, Triangle(face->id, triangle), static_cast<int>(result.keys.size()));
      result.keys.emplace_back(face->id, triangle);
    }
  }
  return result;
}

/// Joins the triangles around one tip wherever a bar that leaves the tip has just two of them.
class TipPatchQuery {
 public:
  TipPatchQuery(const QORPolyBodyOverlay& overlay, const NumberedTriangles& triangles,
                const TrianglePairPredicate* trianglePairs, const TipPairPredicate* tipPairs,
                DisjointSets& sets)
      : _overlay(overlay),
        _triangles(triangles),
        _trianglePairs(trianglePairs),
        _tipPairs(tipPairs),
        _sets(sets) {}

  // Each accepted triangle at the tip puts two entries into the fan, one for each of its bars that
  // leave the tip. Sorting brings the entries of a bar together. From (P, 4), (P, 7) and (Q, 4),
  // triangles 4 and 7 are joined across the bar to P, while the bar to Q has one triangle and
  // joins nothing.
  void Process(const Tip& tip) {
    _fan.clear();
    QORPolyOverlayFace* const face = _overlay.GetFace(tip.cellId);
    if (face && !face->GetTip(tip.vertex)) {
      FillFanInFace(face, tip.vertex);
    } else {
      // Tips that stand for the same point share one reference, and the work is done for that one
      // alone.
      if (GetPermanentRefKey(_overlay, tip) != tip) return;
      IterateThroughRefPermanentTriangles(
          _overlay, tip, [&](const Triangle& triangle, const Tip& a, const Tip& b) {
            if (const int number = GetPatchId(_triangles.numbers, triangle); number >= 0) {
              _fan.emplace_back(a, number);
              _fan.emplace_back(b, number);
            }
            return S_OK;
          });
    }
    std::sort(_fan.begin(), _fan.end());
    for (std::size_t first = 0, end = 0; first < _fan.size(); first = end) {
      while (end < _fan.size() && _fan[end].first == _fan[first].first) ++end;
      // One entry means a border of the accepted triangles, and three or more a bar where several
      // sheets meet. A patch does not go on across either.
      if (end - first == 2) Join(tip, _fan[first].first, _fan[first].second, _fan[first + 1].second);
    }
  }

 private:
  /// The same for a vertex that the face owns and that has no record. Nearly all are so.
  void FillFanInFace(QORPolyOverlayFace* face, int vertex) {
    face->mesh->GetTriangleNeighborsOfVertex(vertex, _around);
    for (const int triangle : _around) {
      const int number = GetPatchId(_triangles.numbers, Triangle(face->id, triangle));
      int corners[3];
      if (number < 0 || FAILED(face->mesh->GetTriangle(triangle, corners))) continue;
      for (const int corner : corners) {
        if (corner == vertex) continue;
        // Entries are grouped by equal far tips, so a corner that is known elsewhere has to be
        // replaced by its reference key. Where the face has neither a record for the corner nor
        // vertex cells, its own key will do and the lookup is saved.
        const bool isPlain = !face->GetTip(corner) && face->vertexCells->IsEmpty();
        const Tip end(face->id, corner);
        _fan.emplace_back(isPlain ? end : GetPermanentRefKey(_overlay, end), number);
      }
    }
  }
  void Join(const Tip& tip, const Tip& farTip, int a, int b) {
    // A null pointer and an empty function both mean no restriction. The two predicates have
    // opposite senses: true from the first permits the join, true from the second prevents it.
    if (_trianglePairs && *_trianglePairs && !(*_trianglePairs)(_triangles.keys[a], _triangles.keys[b]))
      return;
    // The same bar can come up again from its other end, with the tips swapped. A single pass
    // through here joins the triangles, so the predicate must not depend on the order of its
    // arguments.
    if (_tipPairs && *_tipPairs && (*_tipPairs)(tip, farTip)) return;
    _sets.Unite(a, b);
  }

  const QORPolyBodyOverlay& _overlay;
  const NumberedTriangles& _triangles;
  const TrianglePairPredicate* _trianglePairs;
  const TipPairPredicate* _tipPairs;
  DisjointSets& _sets;
  QORRawCollint _around;
  std::vector<std::pair<Tip, int>> _fan;  ///< the far tip of a bar, and a triangle on that bar
};

// Grows the box of the patch and keeps its lowest corner, by z first and by CompareBelowAbove
// among the rest. A null lowestCell means that there is no corner yet, so the first one is taken
// as it is.
void AddTriangle(const QORPolyBodyOverlay& overlay, const Triangle& triangle,
                 PatchConnexePerBarManifold& patch) {
  QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
  int vertices[3];
  QORMathPoint corners[3];
  GetTriangleVerticesAndPositions(face, triangle.triangle, vertices, corners);
  for (int i = 0; i < 3; ++i) {
    patch.box.AddInside(corners[i]);
    if (patch.lowestCell && corners[i].z > patch.lowestPoint.z) continue;  // nearly always
    // On a tie the earlier corner stays, which makes the result depend on the order of the keys
    // and not on the threads.
    if (patch.lowestCell && CompareBelowAbove(corners[i], patch.lowestPoint) >= 0) continue;
    const Tip tip = MakeTipKey(face, vertices[i]);
    patch.lowestCell = overlay.GetCell(tip.cellId);
    patch.lowestVertex = tip.vertex;
    patch.lowestPoint = corners[i];
  }
}

/// Turns the numbers of the triangles into those of their patches.
void FillPatches(const QORPolyBodyOverlay& overlay, NumberedTriangles triangles,
                 const std::vector<int>& roots, TrianglePatchLayerLocal& layer) {
  layer.map = std::move(triangles.numbers);
  const auto patchOf = [&](const Triangle& key) -> int& {
    return layer.map.ofFaces[key.cellId - layer.map.firstFace][key.triangle];
  };
  // A root is the smallest number of its set, so its patch exists before another member asks for
  // it. With roots 0, 0, 2, 0, 2, number 0 opens patch 0, number 2 opens patch 1, and numbers 1, 3
  // and 4 get patches 0, 0 and 1.
  for (int number = 0; number < std::ssize(triangles.keys); ++number) {
    const Triangle& key = triangles.keys[number];
    if (roots[number] == number) {
      PatchConnexePerBarManifold& record = layer.patches.emplace_back();
      record.id = static_cast<unsigned>(layer.patches.size() - 1);
      record.face = overlay.GetFace(key.cellId);
      record.triangle = key.triangle;
      patchOf(key) = static_cast<int>(record.id);
    } else {
      patchOf(key) = patchOf(triangles.keys[roots[number]]);
    }
    AddTriangle(overlay, key, layer.patches[patchOf(key)]);
  }
}

// The filter holds references to both predicates and must not outlive them. They are asked before
// IsInPlay and IsPermanentRef, so they also get to see triangles that are then rejected. With
// useWinding, a triangle without a jump of operand 0 is left out.
TriangleFilter MakeTriangleFilter(const CellPredicate& cells, const FacePredicate& faces, bool useWinding) {
  return [&cells, &faces, useWinding](QORPolyOverlayFace& face, int triangle) {
    return (!useWinding || GetTriangleFirstWN(&face, triangle, 0) != 0) && (!cells || cells(face)) &&
           (!faces || faces(face, triangle)) && IsInPlay(&face, triangle) && IsPermanentRef(&face, triangle);
  };
}

}  // namespace

// Keeps the address of the operand twice, for the test and for the shortcuts, so the operand has
// to outlive the predicate.
CellPredicate::CellPredicate(const QORPolyOverlayOperand& only)
    : function([&only](const QORPolyOverlayCell& cell) { return cell.operand == &only; }), operand(&only) {}

HRESULT CreateBasicPatches(QORPolyBodyOverlay& overlay, const CellPredicate& cells,
                           const TriangleFilter& filter, const TrianglePairPredicate* trianglePairs,
                           const TipPairPredicate* tipPairs, TrianglePatchLayerLocal& layer) {
  NumberedTriangles triangles = NumberTriangles(overlay, cells, filter);
  const auto accept = [&](const QORPolyOverlayCell* cell) { return !cells || cells(*cell); };
  const std::vector<Tip> tips =
      cells.operand ? OperandTipIterator(cells.operand, accept) : OverlayTipIterator(overlay, accept);
  DisjointSets sets(static_cast<int>(triangles.keys.size()));
  ForEachRange(
      tips.size(), TipsOfPatchPerTask,
      [&](std::size_t begin, std::size_t end, unsigned) {
        // A query of its own for each range keeps the buffers apart. The disjoint sets are shared,
        // and the tasks unite in them at the same time.
        TipPatchQuery query(overlay, triangles, trianglePairs, tipPairs, sets);
        for (std::size_t i = begin; i < end; ++i) query.Process(tips[i]);
      },
      overlay.GetThreadMode());
  FillPatches(overlay, std::move(triangles), sets.FindAll(), layer);
  return S_OK;
}

HRESULT CreatePatches(QORPolyBodyOverlay& overlay, const CellPredicate& cells, const FacePredicate& faces,
                      bool useWinding, TrianglePatchLayerLocal& layer, bool merge) {
  const HRESULT code = CreateBasicPatches(overlay, cells, MakeTriangleFilter(cells, faces, useWinding),
                                          nullptr, nullptr, layer);
  return SUCCEEDED(code) && merge ? OptimizePatches(overlay, layer, useWinding) : code;
}

HRESULT GetPatchCPMB(QORPolyBodyOverlay& overlay, const CellPredicate& cells, const FacePredicate& faces,
                     const TrianglePairPredicate& trianglePairs, const TipPairPredicate& tipPairs,
                     std::shared_ptr<ITrianglesPatches>& layer) {
  const auto local = std::make_shared<TrianglePatchLayerLocal>(overlay);
  layer = local;
  return CreateBasicPatches(overlay, cells, MakeTriangleFilter(cells, faces, false), &trianglePairs,
                            &tipPairs, *local);
}

HRESULT GetPatchCPMB(QORPolyBodyOverlay& overlay, std::shared_ptr<ITrianglesPatches>& layer, bool noMerge) {
  return GetPatchCPMB(overlay, FacePredicate(), layer, noMerge);
}

HRESULT GetPatchCPMB(QORPolyBodyOverlay& overlay, const FacePredicate& faces,
                     std::shared_ptr<ITrianglesPatches>& layer, bool noMerge) {
  const auto local = std::make_shared<TrianglePatchLayerLocal>(overlay);
  const HRESULT code = CreatePatches(overlay, CellPredicate(), faces, false, *local, !noMerge);
  // After a failure the caller gets a null layer, not one that is half filled.
  layer = SUCCEEDED(code) ? local : nullptr;
  return code;
}

}  // namespace Poly::HWO
