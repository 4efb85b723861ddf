/*
 * Turns a classified overlay into a result body, leaving the choice of triangles to
 * ClassifyTriangle. Run first records which faces are untouched, because nearly every query
 * depends on IsUniformFace, then finds the dimensions, lets Prepare refuse the overlay, and opens
 * the body. Build adds free vertices, free wires and faces in that order. While faces are added,
 * the volumes on both sides of rejected triangles are united and the kept ones noted; MergeVolumes
 * hands these sets to the builder at the end.
 */
#include "QORPolyOverlayOperatorBodyBuilder.h"

#include <bit>

#include "PolyOverlayIterators.h"
#include "PolyOverlayResultServices.h"
#include "PolyOverlayRoundedSurface.h"
#include "PolyOverlaySearchIndexes.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayTriangleState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodyOverlayOptions.h"
#include "QORPolyOverlayBodyBuilder.h"
#include "QORPolyOverlayEdge.h"
#include "QORPolyOverlayFace.h"
#include "QORPolyOverlayFaceFlood.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVertex.h"

using namespace PolyOverlay;

HRESULT QORPolyOverlayOperatorBodyBuilder::Run(QORPolyBodyOverlay& overlay,
                                               const QORMathTransformation* transformation,
                                               QORPolyBodyNaryObserver* observer, QORPolyBody*& result) {
  // This exit leaves result unassigned, and S_FALSE passes SUCCEEDED, so a caller has to tell it
  // apart from S_OK.
  if (!overlay.AreAllPointsConformal()) return S_FALSE;
  _overlay = &overlay;
  // Indexed by cell id, hence the extra entry for the highest one. The snapshot keeps the answer
  // of IsUniformFace the same for the whole run, even if a face is touched later, and must be
  // filled before anything is classified.
  _wasUntouched.assign(overlay.GetMaxCellId() + 1, false);
  for (const QORPolyOverlayFace* face : CollectFaceCells(overlay))
    _wasUntouched[face->id] = face->IsUntouched();
  _keepDividing = overlay.GetOptions().DoKeepDividing(2);
  _keepFull = overlay.GetOptions().DoKeepFull(2, 3);

  QORSetOfInt operands;
  bool dimensions[4] = {};
  // A failure up to here returns directly, since no body has been begun that would have to be
  // abandoned.
  HRESULT code = GetResultDimension(overlay, operands, dimensions);
  if (SUCCEEDED(code)) code = Prepare(overlay);
  if (FAILED(code)) return code;

  QORPolyOverlayBodyBuilder builder(overlay, transformation, observer, _removeSmallCells, _debug);
  // The test captures the overlay and this object by reference, so it may be called only while
  // both exist. Cells for which GetFace gives null are answered with false.
  builder.SetTriangleTest([&](const Triangle& triangle) {
    QORPolyOverlayFace* const face = overlay.GetFace(triangle.cellId);
    return face && IsTriangleInResult(face, triangle.triangle);
  });
  builder.SetUseVertexAndEdgeBuilder(true);
  // The surface exists only if Prepare ran the check for rounded crossings.
  if (_surface) builder.SetSurface(*_surface);
  code = builder.BeginBody(operands, dimensions, /*rebuildOperand=*/false, /*native=*/true,
                           IsSolidResult(overlay));
  if (SUCCEEDED(code)) code = Build(builder);
  // A failed BeginBody also ends in AbandonBody; EndBody writes the result only when all steps
  // succeeded.
  return FAILED(code) ? builder.AbandonBody(code) : builder.EndBody(result);
}

HRESULT QORPolyOverlayOperatorBodyBuilder::Prepare(const QORPolyBodyOverlay& overlay) {
  // The order of the operands matters: the check creates _surface, so it must not run unless
  // rounded crossings are to be refused.
  return _refusesRoundedCrossings && DoesCrossItselfRounded(overlay) ? E_FAIL : S_OK;
}

// Collects the triangles of the result in a RoundedSurface and asks whether that surface crosses
// itself. The surface outlives the call, because Run passes it to the builder and Build asks it
// which faces have changed.
bool QORPolyOverlayOperatorBodyBuilder::DoesCrossItselfRounded(const QORPolyBodyOverlay& overlay) {
  _surface = std::make_unique<RoundedSurface>();
  for (QORPolyOverlayFace* face : CollectFaceCells(overlay)) {
    int side = 0, position = Exterior;
    const bool isUniform = IsUniformFace(face);
    // One classification holds for all triangles of a uniform face, so its side is kept through
    // the loop below and a rejected face is skipped at once.
    if (isUniform && (FAILED(ClassifyTriangle(face, 0, side, position)) || side == 0)) continue;
    for (const int triangle : QORIPolyMeshTriangleIterator(*face->mesh)) {
      if (!isUniform) {
        // Needed for each triangle, as ClassifyTriangle may return S_FALSE without writing side;
        // the value of the triangle before would otherwise be used again.
        side = 0;
        if (FAILED(ClassifyTriangle(face, triangle, side, position)) || side == 0) continue;
      }
      _surface->Add(*face, triangle, side < 0);
    }
  }
  // Pieces of a face that come from different cells become faces of their own, which only the result knows.
  const QORPolyBodyOverlayOptions& options = overlay.GetOptions();
  const bool canSimplify = !options.DoBuildTopoConsistentFiliation() && !options.DoDisableDecimation();
  // A simplification that fails counts as a crossing, so Prepare answers E_FAIL.
  if (canSimplify && !_surface->Simplify(overlay.GetThreadMode())) return true;
  return _surface->DoesCrossItself(overlay.GetThreadMode());
}

// Starts with empty volume records, then adds the cells. After a failure the face loop runs on
// without adding anything, and the code is returned. MergeVolumes has to come last, because each
// rejected face can still unite volumes.
HRESULT QORPolyOverlayOperatorBodyBuilder::Build(QORPolyOverlayBodyBuilder& builder) {
  _followsVolumes = builder.BuildsVolumes();
  _representatives.RemoveAll();
  _lastUnited = {};
  _keptVolumes.RemoveAll();

  HRESULT code = AddIndependantVertices(builder);
  if (SUCCEEDED(code)) code = AddIndependantEdges(builder);
  FaceFlood flood(*this, builder);
  for (QORPolyOverlayFace* face : CollectFaceCells(*_overlay)) {
    // A uniform face is copied whole from its mesh, unless the rounded surface has changes for it;
    // then it goes through the flood like a divided face.
    const bool isWhole = IsUniformFace(face) && !(_surface && _surface->FindChanges(*face));
    if (SUCCEEDED(code)) code = isWhole ? AddUniformFace(builder, face) : flood.AddFace(face);
  }
  return FAILED(code) ? code : MergeVolumes(builder);
}

// Triangle 0 speaks for the whole face. A face that is not kept leaves side at 0, so it takes the
// path of a rejected one and its two volumes are united.
HRESULT QORPolyOverlayOperatorBodyBuilder::AddUniformFace(QORPolyOverlayBodyBuilder& builder,
                                                          QORPolyOverlayFace* face) {
  int side = 0, position = Exterior;
  HRESULT code = ClassifyTriangle(face, 0, side, position);
  if (SUCCEEDED(code)) code = RecordKeptVolumes(face, 0, side, position);
  if (FAILED(code)) return code;
  return side ? builder.AddFaceFromMesh(face, side, position == Interior) : UniteRejectedVolumes(face, 0);
}

// Default rule: the result has the highest dimension found among the operands, and no dimension at
// all if one operand is empty.
HRESULT QORPolyOverlayOperatorBodyBuilder::GetResultDimension(const QORPolyBodyOverlay& overlay,
                                                              QORSetOfInt& operands, bool dimensions[4]) {
  CollectOperandIds(overlay, operands);
  // Bit d of an operand's dimensions stands for free cells of dimension d.
  unsigned present = 0;
  bool hasEmptyOperand = false;
  for (const QORPolyOverlayOperand* operand : overlay.GetOperands()) {
    present |= operand->dimensions;
    hasEmptyOperand = hasEmptyOperand || operand->dimensions == 0;
  }
  // bit_floor leaves the highest set bit. Operands with 4 (dimension 2) and 8 (dimension 3) give
  // present = 12, bit_floor 8 = 1 << 3, so only dimensions[3] becomes true.
  for (unsigned d = 0; d < 4; ++d)
    dimensions[d] = !hasEmptyOperand && std::bit_floor(present | 1u) == 1u << d;
  return S_OK;
}

bool QORPolyOverlayOperatorBodyBuilder::IsUniformFace(const QORPolyOverlayFace* face) const {
  // Valid only after Run has filled the snapshot; the id is not checked against its size.
  return _wasUntouched[face->id];
}

QORPolyOverlayOperatorBodyBuilder::Windings QORPolyOverlayOperatorBodyBuilder::GetWindings(
    const QORPolyOverlayFace* face, int triangle, int operand) const {
  // The operand's number may be unknown on a uniform face too: without fixed, back is given as 0
  // and neither side as included.
  if (IsUniformFace(face)) {
    const SideRecord& side = face->side[operand];
    return {side.fixed ? side.back : 0, face->jump[operand], side.fixed, side.fixed && !side.backExcluded,
            side.fixed && !side.frontExcluded};
  }
  // In the triangle records "second" is the back and "first" the front. The first number takes the
  // place that the jump has for a uniform face.
  Windings windings = {0, GetTriangleFirstWN(face, triangle, operand),
                       GetTriangleSideFlag(face, triangle, operand)};
  if (!windings.isKnown) return windings;
  GetTriangleSecondWN(face, triangle, operand, windings.back);
  windings.isBackIncluded = IsTriangleSecondSideIncluded(face, triangle, operand);
  windings.isFrontIncluded = IsTriangleFirstSideIncluded(face, triangle, operand);
  return windings;
}

int QORPolyOverlayOperatorBodyBuilder::GetOrientation(const QORPolyOverlayFace* face, int triangle) const {
  return !IsUniformFace(face) ? GetTriangleOrientation(face, triangle) : face->reversed ? -1 : 1;
}

bool QORPolyOverlayOperatorBodyBuilder::IsEnabled(const QORPolyOverlayFace* face, int triangle) const {
  return IsUniformFace(face) ? face->enabled : IsTriangleEnabled(face, triangle);
}

// S_FALSE counts as success here, so side must start at 0 for a triangle that is out of play to be
// reported as not in the result.
bool QORPolyOverlayOperatorBodyBuilder::IsTriangleInResult(QORPolyOverlayFace* face, int triangle) const {
  int side = 0, position = Exterior;
  return SUCCEEDED(ClassifyTriangle(face, IsUniformFace(face) ? 0 : triangle, side, position)) && side != 0;
}

// ---- free vertices and wires ----

bool QORPolyOverlayOperatorBodyBuilder::KeepsFreeCell(int dimension,
                                                      const std::vector<int>& windingNumbers) const {
  // A free cell inside the result needs the option to keep cells of its dimension within dimension
  // 3; one outside needs the option for external cells.
  const QORPolyBodyOverlayOptions& options = _overlay->GetOptions();
  return IsInsideResult(windingNumbers) ? options.DoKeepFull(dimension, 3)
                                        : options.DoKeepExternal(dimension);
}

// Brings up to date what the location queries search: the overlay's triangle index if it has one,
// otherwise a tree built for the purpose. It is called only once a free cell has turned up, so
// overlays without any are spared the work.
HRESULT QORPolyOverlayOperatorBodyBuilder::PrepareToLocateFreeCells() {
  ITriangleIndex* const index = _overlay->GetTriangleIndex();
  return index ? index->Update(ApplyChanges) : BuildTriangleKDTree(*_overlay, 0);
}

// Adds isolated vertices that do not lie on a face of the result. If the options keep them neither
// inside nor outside, no vertex is looked at.
HRESULT QORPolyOverlayOperatorBodyBuilder::AddIndependantVertices(QORPolyOverlayBodyBuilder& builder) {
  const QORPolyBodyOverlayOptions& options = _overlay->GetOptions();
  if (!options.DoKeepFull(0, 3) && !options.DoKeepExternal(0)) return S_OK;
  const auto isActive = [this](QORPolyOverlayFace* face, int triangle) {
    return IsTriangleInResult(face, triangle);
  };
  for (const QORPolyOverlayOperand* operand : _overlay->GetOperands())
    for (const QORPolyOverlayVertex* vertex : operand->vertices) {
      if (!IsIsolatedVertexCell(vertex)) continue;
      if (const HRESULT code = PrepareToLocateFreeCells(); FAILED(code)) return code;
      const Tip tip(vertex, 0);
      std::vector<int> windingNumbers;
      int volume = OuterVolume;
      // The location query must come first, as it fills the winding numbers that KeepsFreeCell
      // reads and the volume that goes to the builder.
      if (IsNotOnActiveFace(*_overlay, tip, isActive, windingNumbers, volume) &&
          KeepsFreeCell(0, windingNumbers))
        builder.AddIndependantVertex(tip, volume);
    }
  return S_OK;
}

// Does for wires what AddIndependantVertices does for vertices, but bar by bar, so a wire that is
// partly on a face of the result can be kept in part.
HRESULT QORPolyOverlayOperatorBodyBuilder::AddIndependantEdges(QORPolyOverlayBodyBuilder& builder) {
  const QORPolyBodyOverlayOptions& options = _overlay->GetOptions();
  if (!options.DoKeepFull(1, 3) && !options.DoKeepExternal(1)) return S_OK;
  const auto isActive = [this](QORPolyOverlayFace* face, int triangle) {
    return IsTriangleInResult(face, triangle);
  };
  const auto isWire = [](const QORPolyOverlayCell* cell) { return cell->AsEdge()->IsWire(); };
  for (const Bar& bar : OverlayEdgeBarIterator(*_overlay, isWire)) {
    if (const HRESULT code = PrepareToLocateFreeCells(); FAILED(code)) return code;
    std::vector<int> windingNumbers;
    int volume = OuterVolume;
    if (IsBarNotOnActiveFace(*_overlay, bar, isActive, windingNumbers, volume) &&
        KeepsFreeCell(1, windingNumbers))
      builder.AddIndependantEdge(bar, volume);
  }
  return S_OK;
}

// ---- volumes ----

std::pair<int, int> QORPolyOverlayOperatorBodyBuilder::GetSideVolumes(const QORPolyOverlayFace* face,
                                                                      int triangle) const {
  // The ids on the face are right for a uniform face; for a divided one they are replaced by those
  // of the triangle.
  unsigned back = face->back, front = face->front;
  if (!IsUniformFace(face)) GetTriangleSideVolumes(face, triangle, back, front);
  return {static_cast<int>(back), static_cast<int>(front)};
}

HRESULT QORPolyOverlayOperatorBodyBuilder::IsDividingTriangle(const QORPolyOverlayFace* face, int triangle,
                                                              bool& dividing) const {
  const auto [back, front] = GetSideVolumes(face, triangle);
  // Compares the ids as stored, not their representatives, so volumes united during the build do
  // not change the answer.
  dividing = back != front;
  return S_OK;
}

HRESULT QORPolyOverlayOperatorBodyBuilder::GetTriangleVolumeIds(const QORPolyOverlayFace* face, int triangle,
                                                                int& first, int& second) {
  std::tie(first, second) = GetSideVolumes(face, triangle);
  // This is more than a query: the volume in front (side above 0) or behind is noted for
  // MergeVolumes, so leaving out a call can change what the builder receives.
  if (const int side = GetTriangleResultSide(face, triangle))
    _volumesWithoutFiliation.Insert(side > 0 ? second : first);
  return S_OK;
}

HRESULT QORPolyOverlayOperatorBodyBuilder::GetTriangleRepresentativeVolumeIds(const QORPolyOverlayFace* face,
                                                                              int triangle, int& first,
                                                                              int& second) {
  // The plain ids are fetched first, so the set without filiation receives those and not the
  // representatives.
  const HRESULT code = GetTriangleVolumeIds(face, triangle, first, second);
  first = FindRepresentativeId(first, _representatives);
  second = FindRepresentativeId(second, _representatives);
  return code;
}

HRESULT QORPolyOverlayOperatorBodyBuilder::RecordKeptVolumes(const QORPolyOverlayFace* face, int triangle,
                                                             int side, int position) {
  if (!_followsVolumes) return S_OK;
  int first = 0, second = 0;
  if (const HRESULT code = GetTriangleRepresentativeVolumeIds(face, triangle, first, second); FAILED(code))
    return code;
  CollectVolumeIdsBySide(side, position, first, second, _keptVolumes);
  // A triangle kept outside the result joins the volume on one side to the outer one. With volumes
  // 4 behind and 7 in front, side 1 unites 4 with OuterVolume, and side -1 unites 7.
  if (position != Exterior || side == 0) return S_OK;
  return UniteIds(side > 0 ? first : second, OuterVolume, _representatives);
}

/// A triangle that stays out of the result does not part the volumes on its two sides.
HRESULT QORPolyOverlayOperatorBodyBuilder::UniteRejectedVolumes(const QORPolyOverlayFace* face,
                                                                int triangle) {
  if (!_followsVolumes) return S_OK;
  std::pair<int, int> sides;
  if (const HRESULT code = GetTriangleVolumeIds(face, triangle, sides.first, sides.second); FAILED(code))
    return code;
  // Neighbouring triangles often part the same volumes, so a pair equal to the last one is
  // skipped: after (3, 5) another (3, 5) costs nothing, while (5, 3) is united again. The starting
  // pair (0, 0) can only suppress uniting 0 with itself.
  return std::exchange(_lastUnited, sides) == sides ? S_OK
                                                    : UniteIds(sides.first, sides.second, _representatives);
}

HRESULT QORPolyOverlayOperatorBodyBuilder::MergeVolumes(QORPolyOverlayBodyBuilder& builder) const {
  QORSetOfInt kept;
  // Ids were recorded while volumes were still being united, so they are resolved again now. If 4
  // and 6 were both kept and united afterwards, they become one entry.
  for (const int volume : _keptVolumes) kept.Insert(FindRepresentativeId(volume, _representatives));
  return builder.MergeVolumes(_representatives, kept, _volumesWithoutFiliation);
}
