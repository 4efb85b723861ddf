/*
 * Sorts the triangles of each operand into patches that leave out the triangles where the
 * operand's offset meets itself. Faces are first made manifold, then such triangles are found in
 * two ways: by intersecting the thickened body with itself, and by testing the offset of single
 * triangles for folds. BuildPatches then groups the remaining triangles and numbers the patches
 * from _firstId. BuildOperandPatchInfo does this for one operand; BuildOverlayPatchInfo does it
 * for all, searching in parallel but numbering and merging one after the other.
 */
#include "PolyHWOPatchInfo.h"

#include <algorithm>

#include "PolyForEachRange.h"
#include "PolyHWONormalGeoLayer.h"
#include "PolyHWOPatches.h"
#include "PolyHWOTriangleOffsetTetrahedra.h"
#include "PolyOverlayElementsList.h"
#include "PolyOverlayIterators.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayTipGeometry.h"
#include "PolyOverlayTipTriangleIterator.h"
#include "PolyOverlayTriangleState.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodySelfClearanceObserver.h"
#include "QORPolyBodySelfIntersector.h"
#include "QORPolyBodyThicknessOperator.h"
#include "QORPolyCellId.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayMakeManifold.h"
#include "QORPolyOverlayOperand.h"

namespace Poly::HWO {

using PolyOverlay::Tip;

namespace {

/// Remembers over which triangle of the operand each triangle of the two sheets lies.
class ThicknessFiliationObserver final : public QORPolyBodyThicknessOperator::AdvancedGeoObserver {
 public:
  explicit ThicknessFiliationObserver(const QORPolyOverlayOperand& operand) : _operand(operand) {}

  // Fills the table of the face under construction, which EndFace files under the face's tag. The
  // table grows to the highest index seen, so gaps hold default triangles.
  void AddTriangle(int triangle, QORPolyFace* origin, int originTriangle, int) override {
    const QORPolyOverlayFace* const face = _operand.FindFace(origin);
    if (triangle >= std::ssize(_current)) _current.resize(triangle + 1);
    // An origin that is no face of the operand leaves the default entry, which GetOrigin hands out
    // as "no origin".
    if (face) _current[triangle] = {face->id, originTriangle};
  }
  void EndFace(QORPolyFace* face, QORPolyFace*) override {
    // The exchange leaves an empty table for the next face.
    _origins[face->GetTag()] = std::exchange(_current, {});
  }

  /// The id of the face is 0 for a triangle of a border face.
  Poly::Triangle GetOrigin(const QORPolyCell* face, int triangle) const {
    // An unknown face or an index past the table gives the same answer as a border triangle.
    const auto origins = _origins.find(face->GetTag());
    return origins != _origins.end() && triangle < std::ssize(origins->second) ? origins->second[triangle]
                                                                               : Poly::Triangle();
  }

 private:
  const QORPolyOverlayOperand& _operand;
  std::vector<Poly::Triangle> _current;
  std::map<unsigned, std::vector<Poly::Triangle>> _origins;  ///< by the tag of the face
};

// Translates each intersecting pair of sheet triangles back to the operand triangles they were
// made from.
class ThicknessSelfIntersectionObserver final : public QORPolyBodySelfClearanceObserver {
 public:
  ThicknessSelfIntersectionObserver(const ThicknessFiliationObserver& origins,
                                    std::set<Poly::Triangle>& triangles)
      : _origins(origins), _triangles(triangles) {}

  void AddClearance(QORCellId*, int, const QORMathPoint&, QORCellId*, int, const QORMathPoint&,
                    double) override {}
  void AddIntersection(QORCellId* firstFace, int firstTriangle, QORCellId* secondFace, int secondTriangle,
                       const QORListValQORMathPoint&) override {
    // Both partners are recorded, except those on border faces, which have no operand triangle to
    // report.
    for (const Poly::Triangle& origin : {_origins.GetOrigin(firstFace->GetCell(), firstTriangle),
                                         _origins.GetOrigin(secondFace->GetCell(), secondTriangle)})
      if (origin.cellId != 0) _triangles.insert(origin);
  }

 private:
  const ThicknessFiliationObserver& _origins;
  std::set<Poly::Triangle>& _triangles;
};

// Repairs the faces of the operand and then refreshes the normals at the tips that the repair
// changed. This alters the overlay, so it must come before normals are read for the offsets.
HRESULT MakeFacesManifold(QORPolyOverlayOperand& operand) {
  if (!operand.BuildPolyBody()) return E_FAIL;
  Poly::Overlay::ElementsList changes(*operand.overlay);
  const HRESULT code = QORPolyOverlayMakeManifold(operand).RunFaces(/*repairFlag=*/true);
  // The list stops listening here, so it cannot grow while the loop runs over it. The normals are
  // refreshed even if the repair failed, and its code is returned afterwards.
  changes.DetachObserver();
  for (const Tip& tip : changes.changedTips) PolyOverlay::UpdateTipNormals(*operand.overlay, tip);
  return code;
}

// Thickens the operand, intersects the result with itself and adds the operand triangles involved
// to `triangles`. An operand without faces succeeds and adds nothing.
HRESULT GetThicknessSelfIntersectionTriangles(const QORPolyOverlayOperand& operand, double distance,
                                              int offsetSign, const QORTolerance& tolerance,
                                              std::set<Poly::Triangle>& triangles) {
  if (operand.faces.empty()) return S_OK;
  QORPolyBodyThicknessOperator thickness;
  thickness.SetOrthogonalBorderShift(true);
  thickness.CleanInvalidityInput(false);
  thickness.SetThicknessValues(distance, distance);
  thickness.SetVolumeThickness(offsetSign, distance);
  thickness.SetHeterogeneousMode(true);
  ThicknessFiliationObserver origins(operand);
  const HRESULT code = thickness.Run(*operand.editable, nullptr, &origins);
  const zul::SharedPtr<QORPolyBody> shell = thickness.GetResult();
  // A run that reports success but yields no shell is a failure too.
  if (FAILED(code) || !shell) return FirstFailure(code, E_FAIL);

  QORPolyBodySelfIntersector checker(*shell, tolerance);
  // The checker gets a bare pointer, so this local must live until Check is done, as must
  // `origins`, to which the observer refers.
  const auto observer = zul::MakeShared<ThicknessSelfIntersectionObserver>(origins, triangles);
  checker.RegisterObserver(observer.get());
  unsigned char intersects = 0;
  // The flag is not passed on: what was found is in `triangles`, and the code tells whether the
  // check could run.
  return checker.Check(intersects);
}

/// The positions and normals of all corners of some triangles. Each is computed once, which matters where
/// hundreds of triangles have one corner in common, as in the flat end of a cylinder.
class CornerNormals {
 public:
  CornerNormals(const QORPolyBodyOverlay& overlay, const std::vector<PolyOverlay::Triangle>& triangles) {
    constexpr std::size_t TipsPerTask = 1000;
    // A triangle whose tips cannot be had adds none, so Get must not be asked for them.
    for (const PolyOverlay::Triangle& triangle : triangles)
      if (Tip tips[3]; SUCCEEDED(PolyOverlay::GetTriangleTipHandles(overlay, triangle, tips)))
        _tips.insert(_tips.end(), tips, tips + 3);
    // The order serves twice: it brings equal tips together for std::unique and lets Get search by
    // halving. A closed fan of 12 triangles gives 36 tips, of which 13 remain: the centre and 12
    // on the rim.
    std::ranges::sort(_tips);
    _tips.erase(std::unique(_tips.begin(), _tips.end()), _tips.end());
    // The size is fixed before the tasks start, so each writes to its own elements and needs no
    // lock.
    _corners.resize(_tips.size());
    const auto compute = [&](std::size_t begin, std::size_t end, unsigned) {
      for (std::size_t i = begin; i < end; ++i) {
        Corner& corner = _corners[i];
        corner.code = GetTipPositionAndNormal(overlay, _tips[i], corner.position, corner.normal);
      }
    };
    Poly::ForEachRange(_tips.size(), TipsPerTask, compute, overlay.GetThreadMode());
  }

  // The tip must belong to one of the triangles given to the constructor; the search does not
  // check that it was found. The returned code is the one from computing that corner.
  HRESULT Get(const Tip& tip, QORMathPoint& position, QORMathVector& normal) const {
    const Corner& corner = _corners[std::ranges::lower_bound(_tips, tip) - _tips.begin()];
    position = corner.position, normal = corner.normal;
    return corner.code;
  }

 private:
  struct Corner {
    HRESULT code;
    QORMathPoint position;
    QORMathVector normal;
  };
  std::vector<Tip> _tips;  ///< in order
  // Runs parallel to _tips: the same index is the same corner.
  std::vector<Corner> _corners;
};

/// Adds all triangles at the corners of those whose own offset folds.
void GetLocalSelfIntersectionTriangles(const QORPolyOverlayOperand& operand, double distance, int offsetSign,
                                       std::set<Poly::Triangle>& triangles) {
  constexpr std::size_t TrianglesPerTask = 1000;
  const QORPolyBodyOverlay& overlay = *operand.overlay;
  const std::vector<PolyOverlay::Triangle> all = PolyOverlay::OperandFaceCellIterator(&operand);
  const CornerNormals normals(overlay, all);
  // Takes the corners from the table instead of computing them again for each triangle.
  const PositionProvider getCorner = [&](const PolyOverlay::Triangle&, const Tip& tip, QORMathPoint& position,
                                         QORMathVector& normal) {
    return normals.Get(tip, position, normal);
  };
  // Elements of type char can be written by several threads at once; those of vector<bool> share
  // bytes and cannot.
  std::vector<char> folds(all.size());
  const auto test = [&](std::size_t begin, std::size_t end, unsigned) {
    // The tasks read `triangles` but do not change it; insertion waits for the serial loop below.
    // Triangles found earlier are not tested, so they do not bring in their neighbours here.
    for (std::size_t i = begin; i < end; ++i)
      folds[i] = !triangles.contains({all[i].cellId, all[i].triangle}) &&
                 HasTriangleOffsetSelfIntersection(
                     overlay, all[i], distance,
                     offsetSign * PolyOverlay::GetTriangleFirstWNOfOwnOperand(overlay, all[i]), getCorner);
  };
  Poly::ForEachRange(all.size(), TrianglesPerTask, test, overlay.GetThreadMode());
  for (std::size_t i = 0; i < all.size(); ++i) {
    Tip tips[3];
    if (!folds[i] || FAILED(PolyOverlay::GetTriangleTipHandles(overlay, all[i], tips))) continue;
    // The folding triangle is itself among those around its corners, so it needs no insertion of
    // its own.
    for (const Tip& tip : tips)
      for (const PolyOverlay::OrientedTriangle& around : PolyOverlay::TipTriangleIterator(overlay, tip))
        triangles.insert({around.face->id, around.triangle});
  }
}

}  // namespace

// A face or an index without an entry gives NoPatch; a negative index becomes a huge one through
// the cast and is caught by the same test.
int OperandPatchInfo::GetPatchId(const Poly::Triangle& triangle) const {
  const auto face = _patchOfTriangle.find(triangle.cellId);
  return face != _patchOfTriangle.end() && static_cast<std::size_t>(triangle.triangle) < face->second.size()
             ? face->second[triangle.triangle]
             : NoPatch;
}

// With _firstId 10, id 12 reads _sizes[2]. Id 9 gives a huge unsigned number in the comparison and
// thus the size 0.
unsigned OperandPatchInfo::GetPatchSize(int id) const {
  return id - _firstId < _sizes.size() ? _sizes[id - _firstId] : 0;
}

// FindSelfIntersections must have run before, since its triangles are the ones kept out of the
// patches. If it was skipped, every triangle is free.
HRESULT OperandPatchInfo::BuildPatches(const QORPolyOverlayOperand& operand) {
  TrianglePatchLayerLocal layer(*operand.overlay);
  const auto isFree = [this](const QORPolyOverlayFace& face, int triangle) {
    return !IsSelfIntersectionTriangle({face.id, triangle});
  };
  if (const HRESULT code = CreatePatches(*operand.overlay, CellPredicate(operand), isFree,
                                         /*useWinding=*/false, layer, /*merge=*/false);
      FAILED(code))
    return code;

  _sizes.resize(layer.patches.size());
  for (const QORPolyOverlayFace* face : operand.faces) {
    std::vector<int>& patches = _patchOfTriangle[face->id];
    // The table is indexed by triangle number, so unused numbers and triangles outside the patches
    // hold NoPatch.
    patches.assign(face->mesh->GetMaxTriangleIndex() + 1, NoPatch);
    for (const PolyOverlay::Triangle& triangle : PolyOverlay::BodyCellCursor(face))
      if (const int patch = layer.GetPatchOf(triangle); patch >= 0) {
        // Patch 2 of the layer becomes 7 if _firstId is 5, while _sizes is still counted by the
        // layer's own number.
        patches[triangle.triangle] = static_cast<int>(_firstId) + patch;
        ++_sizes[patch];
      }
  }
  return S_OK;
}

// Moves the entries out of the operand's info, which must not be queried afterwards. If the
// operand has 3 patches from _firstId 4, the sizes grow to 7 and elements 4 to 6 are filled.
void OverlayPatchInfo::Merge(OperandPatchInfo& operand) {
  _selfIntersections.merge(operand._selfIntersections);
  _patchOfTriangle.merge(operand._patchOfTriangle);
  _sizes.resize(std::max(_sizes.size(), operand._firstId + operand._sizes.size()));
  std::copy(operand._sizes.begin(), operand._sizes.end(), _sizes.begin() + operand._firstId);
}

HRESULT OperandPatchInfo::FindSelfIntersections(const QORPolyOverlayOperand& operand, double distance,
                                                int offsetSign, const QORTolerance& tolerance) {
  const HRESULT code =
      GetThicknessSelfIntersectionTriangles(operand, distance, offsetSign, tolerance, _selfIntersections);
  // Comes second because it skips the triangles that the first search has found.
  if (SUCCEEDED(code)) GetLocalSelfIntersectionTriangles(operand, distance, offsetSign, _selfIntersections);
  return code;
}

HRESULT BuildOperandPatchInfo(QORPolyOverlayOperand& operand, double distance, int offsetSign,
                              const QORTolerance& tolerance, unsigned firstId,
                              std::shared_ptr<OperandPatchInfo>& info) {
  const auto made = std::make_shared<OperandPatchInfo>(firstId);
  HRESULT code = MakeFacesManifold(operand);
  if (SUCCEEDED(code)) code = made->FindSelfIntersections(operand, distance, offsetSign, tolerance);
  if (FAILED(code)) return code;
  // Set before the patches are built: if that fails, the caller has the info along with the
  // failure code. After an earlier failure `info` is left as it was.
  info = made;
  return made->BuildPatches(operand);
}

HRESULT BuildOverlayPatchInfo(QORPolyBodyOverlay& overlay, double distance, int offsetSign,
                              const QORTolerance& tolerance, OverlayPatchInfo& info) {
  const std::vector<QORPolyOverlayOperand*> operands(overlay.GetOperands().begin(),
                                                     overlay.GetOperands().end());
  // Done for all operands before the parallel search, because the repair changes the overlay that
  // the tasks read.
  for (QORPolyOverlayOperand* const operand : operands)
    if (const HRESULT code = MakeFacesManifold(*operand); FAILED(code)) return code;

  // The first ids are not known yet; 0 stands in until the loop below. The codes start as 0, which
  // is S_OK, so an operand that is not searched counts as a success.
  std::vector<OperandPatchInfo> infos(operands.size(), OperandPatchInfo(0));
  std::vector<HRESULT> codes(operands.size());
  const auto test = [&](std::size_t i, std::size_t, unsigned) {
    if (operands[i]->faces.size() > 1)  // a face does not touch itself
      codes[i] = infos[i].FindSelfIntersections(*operands[i], distance, offsetSign, tolerance);
  };
  Poly::ForEachRange(operands.size(), 1, test, overlay.GetThreadMode());

  // Runs in order because each first id depends on the patches merged so far. Starting from an
  // empty info, operands with 3 and 2 patches get the ids 0 to 2 and 3 to 4. On a failure, `info`
  // keeps the operands before it.
  for (std::size_t i = 0; i < operands.size(); ++i) {
    infos[i]._firstId = info.GetNbPatches();
    if (SUCCEEDED(codes[i])) codes[i] = infos[i].BuildPatches(*operands[i]);
    if (FAILED(codes[i])) return codes[i];
    info.Merge(infos[i]);
  }
  return S_OK;
}

}  // namespace Poly::HWO
