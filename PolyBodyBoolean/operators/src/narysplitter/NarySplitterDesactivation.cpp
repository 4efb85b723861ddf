/*
 * Takes those splitter patches out of play that divide no volume of the solid they are allowed to
 * split. Triangles are grouped into patches by the set of operands they stem from, so these sets
 * must be collected before the patches are built. For each splitter patch one sample point is
 * tested: the walls of the solid below it are counted to find the volumes around it.
 */
#include "NarySplitterDesactivation.h"

#include <utility>
#include <vector>

#include "PolyOverlayFindTriangleBelow.h"
#include "PolyOverlayKeyQueries.h"
#include "PolyOverlayPermanentMates.h"
#include "PolyOverlaySearchTrees.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayWholeFaces.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVolume.h"

using namespace PolyOverlay;

HRESULT QORPolyBodyNarySplitter::Impl::DesactivationOperator::Run() {
  // The solid is parted into patches too, so that the patches of the splitters end where they meet it.
  CollectFiliationOperands();
  PatchCPBMBuilder builder(_overlay);
  builder.trianglePairFilter = [this](const Triangle& a, const Triangle& b) {
    return GetOperandSetId(a) == GetOperandSetId(b);
  };
  HRESULT code = builder.Run();
  if (FAILED(code)) return code;
  _patches = builder.GetLayer();

  std::vector<int> idle;
  for (int patch = 0; patch < static_cast<int>(_patches->GetNbPatches()) && SUCCEEDED(code); ++patch) {
    // The filter gives a patch a single set of operands, so its first member answers for all.
    if (IsOfSolid(_patches->GetMembers(patch).front())) continue;
    bool divides = false;
    code = FindWhetherDivides(patch, divides);
    if (!divides) idle.push_back(patch);
  }
  // Patches are switched off only after all tests: a failure leaves them untouched, and no test
  // sees triangles that an earlier patch took out of play.
  if (FAILED(code)) return code;
  for (const int patch : idle) DesactivatePatch(patch);
  return S_OK;
}

void QORPolyBodyNarySplitter::Impl::DesactivationOperator::CollectFiliationOperands() {
  std::map<std::set<int>, int> ids;
  const auto getId = [&](const std::set<int>& operands) {
    const auto [entry, isNew] = ids.emplace(operands, static_cast<int>(ids.size()));
    if (isNew) _operandSets.push_back(operands);
    return entry->second;
  };
  // Registers each operand alone first, so that {k} gets id k; GetOperandSetId relies on this when
  // it returns a plain operand number. With three operands, the first mixed set, say {0, 2}, gets
  // id 3. `_operandSets` must be empty on entry, or the ids would not match its indices.
  for (int operand = 0; operand < _overlay.GetNbOperands(); ++operand) getId({operand});
  ForEachTriangleOrWhole(_overlay, [&](QORPolyOverlayFace* face, int triangle) {
    // Triangle 0 stands for a whole face; it gets no entry and falls back to the operand of its
    // cell.
    if (triangle == 0 || !HasTriangleFiliation(face, triangle)) return S_OK;
    std::set<int> operands;
    IterateOnTriangleFiliation(face, triangle, [&](const QORPolyOverlayFace* origin, int, int) {
      operands.insert(origin->operand->index);
      return S_OK;
    });
    return _operandSetOfTriangle.Insert(Triangle(face, triangle), getId(operands));
  });
}

int QORPolyBodyNarySplitter::Impl::DesactivationOperator::GetOperandSetId(const Triangle& triangle) const {
  const int* const id = _operandSetOfTriangle.Find(triangle);
  return id ? *id : _splitter.GetOperandOfCell(triangle.cellId);
}

/// E_FAIL when the triangle bounds a volume more than once.
HRESULT QORPolyBodyNarySplitter::Impl::DesactivationOperator::GetSideVolumes(const Triangle& triangle,
                                                                             Volumes& atBack,
                                                                             Volumes& inFront) const {
  if (!IsOfSolid(triangle)) return S_OK;
  // Without volume cells the solid counts as one volume, 0, and the winding jump tells its side: 1
  // puts it in front, -1 at the back, and 0 on neither.
  if (_overlay.GetOperand(SplitNumber)->volumes.empty()) {
    const int jump = GetTriangleFirstWN(_overlay.GetFace(triangle.cellId), triangle.triangle, SplitNumber);
    return jump == 0 ? S_OK : (jump > 0 ? inFront : atBack).Insert(0);
  }
  OperandVolumes back, front, others;
  const auto isOfSolid = [](const QORPolyOverlayVolume& volume) {
    return volume.operand->index == SplitNumber;
  };
  const HRESULT code = GetVolumesFromFiliationOfKey(_overlay, triangle, back, front, others, isOfSolid);
  for (const QORPolyOverlayVolume* volume : back) atBack.Insert(volume->id);
  for (const QORPolyOverlayVolume* volume : front) inFront.Insert(volume->id);
  return others.IsEmpty() ? code : E_FAIL;
}

// One allowed pair of operand and volume is enough. A patch outside the solid comes with no
// volumes and so does not divide.
bool QORPolyBodyNarySplitter::Impl::DesactivationOperator::MayDivide(const Triangle& triangle,
                                                                     const Volumes& volumes) const {
  for (const int operand : GetOperands(triangle))
    for (const unsigned volume : volumes)
      if (_splitter.Allows(operand, volume)) return true;
  return false;
}

/// Counts all walls of the solid below the middle of the patch's largest triangle; a corner may touch the
/// solid. So it does not matter in which order the walls of shells that stand on each other are met.
HRESULT QORPolyBodyNarySplitter::Impl::DesactivationOperator::FindWhetherDivides(int patch, bool& divides) {
  std::pair<double, Triangle> largest;
  for (Triangle member : _patches->GetMembers(patch)) {
    // A whole face is represented by the first triangle of its mesh, as area and positions need an
    // actual triangle.
    if (member.triangle == 0)
      member.triangle = *QORIPolyMeshTriangleIterator(*_overlay.GetFace(member.cellId)->mesh);
    largest = std::max(largest, std::pair(GetTriangleArea(_overlay, member), member));
  }
  const Triangle seed = largest.second;
  QORPolyOverlayTriangleKDTree* const tree = GetTriangleKDTree(_overlay);
  QORMathPoint p[3];
  if (!tree || FAILED(tree->Build(ApplyChanges)) || FAILED(GetTrianglePositions(_overlay, seed, p)))
    return E_FAIL;

  // The centroid: corners (0,0,0), (3,0,0) and (0,3,0) give (1,1,0).
  const QORMathPoint middle = p[0] + ((p[1] - p[0]) + (p[2] - p[0])) * (1.0 / 3);
  const VerticalLine line = {QORPolyOverlayExactPoint(middle)};
  std::vector<ProjectedTriangle> candidates;
  HRESULT code = FindTriangleBelow().FindCandidates(*tree, middle, FindTriangleBelow::NoFloor, candidates);
  // Of triangles that lie on each other, one names the volume cells of all. Without cells each has its own
  // jump.
  const bool hasCells = !_overlay.GetOperand(SplitNumber)->volumes.empty();
  const auto speaksForMates = [&](const Triangle& triangle) {
    bool isFirst = true;
    if (!hasCells) return true;
    IterateThroughPermanentMateTriangles(_overlay, triangle, [&](const Triangle& mate, int) {
      // The smallest mate that is in play and of the solid speaks for the group; counting the
      // others too would enter the same volumes again.
      isFirst = isFirst && !(mate < triangle && IsOfSolid(mate) && IsInPlay(_overlay, mate));
      return S_OK;
    });
    return isFirst;
  };
  std::map<unsigned, int> nbEntered;  // by volume, minus how often it has been left
  for (const ProjectedTriangle& crossed : candidates) {
    const Triangle wall(crossed.face, crossed.triangle);
    // Catches a failed candidate search or a failure at the wall before; one at the last wall is
    // returned at the end.
    if (FAILED(code)) return code;
    // Only walls strictly below the middle count; height sign 0 means the middle lies on the
    // wall's plane.
    if (!IsOfSolid(wall) || !crossed.IsMetBy(line) || crossed.GetHeightSign(line.point) <= 0 ||
        !speaksForMates(wall))
      continue;
    Volumes atBack, inFront;
    code = GetSideVolumes(wall, atBack, inFront);
    // Orientation 1 enters the volumes at the back and leaves those in front, -1 the reverse. For
    // a closed box with volume 3 at the back of its walls, a middle inside gets 1 from the floor
    // alone, while one above gets 1 - 1 = 0 and is outside.
    for (const unsigned volume : atBack) nbEntered[volume] += crossed.orientation;
    for (const unsigned volume : inFront) nbEntered[volume] -= crossed.orientation;
  }
  Volumes around;
  for (const auto& [volume, count] : nbEntered)
    if (count > 0) around.Insert(volume);
  divides = MayDivide(seed, around);
  return code;
}

/// A splitter that lies on the solid goes, and the solid's own triangles stay in play.
void QORPolyBodyNarySplitter::Impl::DesactivationOperator::DesactivatePatch(int patch) {
  // A null triangle has no mates to look at and counts as clear of the solid.
  const auto liesOnSolid = [](const QORPolyOverlayTriangle* triangle) {
    if (triangle)
      for (const QORPolyCopatch* side : triangle->Patches())
        if (side->GetMate()->support->GetOperand()->index == SplitNumber) return true;
    return false;
  };
  for (const Triangle& member : _patches->GetMembers(patch)) {
    QORPolyOverlayFace* const face = _overlay.GetFace(member.cellId);
    if (member.triangle == 0)
      face->kept = true;
    else if (liesOnSolid(face->GetTriangle(member.triangle)))
      SetTriangleForced(face, member.triangle);
    else
      SetTriangleForcedWithMates(face, member.triangle);
  }
}
