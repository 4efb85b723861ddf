// Before a split, the two operands have been cut along each other, and space is divided into regions
// (*partitions*), each with a number. This file decides which regions of the operand to be divided, the
// *split*, lie on which side of the *tool*. The rule that picks triangles afterwards reads only winding
// numbers, so the decision is written into these: in the end the tool's number is -1 in the regions on its
// one side, +1 in those on the other, and 0 elsewhere.
//
// For a solid it takes three steps. The split is numbered by itself, and parts of it that are twisted inside
// out are merged into their neighbours. Then triangles of the tool that lie outside are switched off, and so
// are slivers that tolerances have left. At last each side is flooded through all regions between which no
// triangle of the tool stands (`PropagateOnConnexeVolumes`). A region that is reached from both sides is an
// error, unless the caller wants both. Where the split is no solid, the propagator of winding numbers finds
// the sides by itself.

#include "PolyOverlaySplitSides.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>

#include "PolyHWOWindingNumbers.h"
#include "PolyOverlayElementLookups.h"
#include "PolyOverlayElementQueries.h"
#include "PolyOverlayEnclosedVolumes.h"
#include "PolyOverlayMateSides.h"
#include "PolyOverlayScalesFilterOperator.h"
#include "PolyOverlayShapes.h"
#include "PolyOverlayTriangleQueries.h"
#include "PolyOverlayTriangleState.h"
#include "PolyOverlayTriangleStateTable.h"
#include "PolyOverlayVolumeConsistencyRepairOperator.h"
#include "PolyOverlayVolumeFiliation.h"
#include "PolyOverlayVolumesFilterOperator.h"
#include "PolyOverlayWNQueries.h"
#include "PolyOverlayWholeFaces.h"
#include "PolyOverlayWindingState.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBodyIsGeometricallyClosed.h"
#include "QORPolyBodyOverlay.h"
#include "QORPolyBodySplitter.h"
#include "QORPolyOverlayCombineOperator.h"
#include "QORPolyOverlayOperand.h"
#include "QORPolyOverlayVolume.h"
#include "QORPolyOverlayWNPropagator.h"

namespace PolyOverlay {

namespace {

/// What lies at the back of a triangle (0) and in front of it (1).
struct Sides {
  Sides(const QORPolyOverlayFace* face, int triangle, int operand) {
    GetTriangleSideVolumes(face, triangle, volumes[0], volumes[1]);
    if (GetTriangleSideFlag(face, triangle, operand))
      GetTriangleSecondAndTotalWN(face, triangle, operand, windings[0], windings[1]);
  }
  bool TouchesInside() const { return windings[0] > 0 || windings[1] > 0; }

  unsigned volumes[2] = {0, 0};
  int windings[2] = {0, 0};
};

int SignOf(int value) { return (value > 0) - (value < 0); }

}  // namespace

bool SplitSides::IsSolid(int operand) const {
  return _overlay.GetOperand(operand)->dimensions & QORPolyOverlayOperand::Solids;
}

bool SplitSides::IsOfSplit(Face* face, int triangle) const {
  return HasOperandInFiliation(face, triangle, _split);
}

bool SplitSides::IsEnabledAndActif(Face* face, int triangle) const {
  return IsTriangleEnabled(face, triangle) && (IsTriangleFlag1(face, triangle) || !IsOfSplit(face, triangle));
}

void SplitSides::ForEach(const Filter& filter, const std::function<void(Face*, int)>& action) {
  ForEachTriangleOrWhole(_overlay, [&](Face* face, int triangle) {
    if (IsInPlay(face, triangle) && (!filter || filter(face, triangle))) action(face, triangle);
    return S_OK;
  });
}

HRESULT SplitSides::Propagate(const Filter& filter, int operand, bool numbersVolumes) {
  QORPolyOverlayWNPropagator propagator(_overlay, _debug);
  propagator.SetFaceFilter(filter);
  propagator.SetOperandFilter(operand);
  propagator.FlagVolumes = numbersVolumes;
  propagator.RefuseMisplaced = true;
  // To the propagator E_ABORT is a contradiction; to our caller it would be a stop.
  return FAILED(propagator.Run()) ? E_FAIL : S_OK;
}

HRESULT SplitSides::NumberVolumes(const Filter& filter) {
  ResetWindingNumbers(_overlay, _split);
  ClearVolume(_overlay);
  return Propagate(filter, -1, true);
}

double SplitSides::GetVolumeChange(double former, double* volume) {
  constexpr double Rounding = 1e-6;
  double enclosed = 0, area = 0;
  ForEach(IsTriangleEnabled, [&](Face* face, int triangle) {
    const Sides sides(face, triangle, _split);
    const int jump = (sides.windings[1] > 0) - (sides.windings[0] > 0);
    const auto add = [&](int number) {
      const Triangle key(face, number);
      enclosed += jump * GetTriangleVolumeContribution(_overlay, key);
      area += GetTriangleArea(_overlay, key);
    };
    if (jump == 0) return;
    if (triangle != 0) return add(triangle);
    for (const int each : QORIPolyMeshTriangleIterator(*face->mesh)) add(each);
  });
  if (volume) *volume = enclosed;
  const double margin = _overlay.GetOptions().GetOverlayingTolerance() * area + Rounding * std::fabs(former);
  return std::fabs(enclosed - former) > margin ? enclosed - former : 0;
}

// ---- The split operand by itself

HRESULT SplitSides::ComputeSplittedOperandWNAndVolume() {
  if (!IsSolid(_split)) return S_OK;
  VolumeConsistencyRepairOperator repair(_overlay);
  repair.SetVolumeFilter([this](const QORPolyOverlayVolume& volume) { return _cells.IsToDivide(volume); });
  HRESULT code = repair.DetectAndRepair();
  if (FAILED(code)) return code;
  repair.SetVolumeFilter(
      [this](const QORPolyOverlayVolume& volume) { return volume.operand->index == _split; });

  std::map<Face*, FaceMultInfo> formerJumps;
  RetrieveMultInfo(_overlay, formerJumps);
  const auto restoreJumps = [&] {
    RestoreWNInfo(_overlay, formerJumps, [this](int operand) { return operand == _split; });
  };
  const double formerVolume = GetEnclosedVolumes(_overlay)[_split];
  for (int before = std::numeric_limits<int>::max();;) {
    // The jumps depend on all parts of a volume: those beside a twisted one are right only after that has
    // gone.
    repair.Run();
    ResetWindingNumbers(_overlay, _split);
    ClearVolume(_overlay);
    code = Propagate([this](Face* face, int triangle) { return IsOfSplit(face, triangle); }, _split, true);
    // Where some triangles turn the wrong way, the volume seems to lie on both sides of all the others.
    if (SUCCEEDED(code) && !EnclosesSpace()) {
      restoreJumps();
      code = E_FAIL;
    }
    if (FAILED(code)) {
      code = Poly::HWO::HealSolidMultAndComputeWN(_overlay, _split);
      // Where no triangle turns the wrong way there was nothing to heal: shells that touch have confused the
      // propagation, and a part of the solid would be lost.
      if (SUCCEEDED(code) && GetVolumeChange(formerVolume) < 0 &&
          QORPolyBodyIsGeometricallyClosed::IsBodyClosed(*_overlay.GetOperand(_split)->body) == S_OK) {
        restoreJumps();
        code = E_FAIL;
      }
    }
    if (FAILED(code)) return code;
    const int nbTwisted = RemoveTwistedSplittedOperandPartition();
    if (nbTwisted == 0) {
      GetVolumeChange(0, &_volume);
      return S_OK;
    }
    if (nbTwisted >= std::exchange(before, nbTwisted)) return E_FAIL;
  }
}

bool SplitSides::EnclosesSpace() {
  bool isFound = false;
  ForEach({}, [&](Face* face, int triangle) {
    if (isFound || !IsOfSplit(face, triangle)) return;
    const Sides sides(face, triangle, _split);
    isFound = sides.windings[0] != 0 || sides.windings[1] != 0;
  });
  return isFound;
}

SplitSides::Partitions SplitSides::GetIdPartitionInformation(const Filter& filter) {
  Partitions partitions;
  ForEach(filter, [&](Face* face, int triangle) {
    const Sides sides(face, triangle, _split);
    if (!IsOfSplit(face, triangle) || sides.volumes[0] == sides.volumes[1]) return;
    for (int i = 0; i < 2; ++i) {
      PartitionInfo& info = partitions[sides.volumes[i]];
      info.windingNumber = sides.windings[i];
      info.neighbours[sides.volumes[1 - i]] += triangle == 0 ? face->mesh->GetNbTriangles() : 1;
    }
  });
  return partitions;
}

int SplitSides::RemoveTwistedSplittedOperandPartition() {
  Partitions partitions = GetIdPartitionInformation({});
  std::map<unsigned, unsigned> mergedInto;
  int nbTwisted = 0;
  for (auto& [twisted, info] : partitions) {
    if (info.windingNumber >= 0) continue;
    ++nbTwisted;
    if (info.neighbours.empty()) continue;
    const auto rank = [&](const auto& link) {
      return std::pair(-link.second, partitions[link.first].windingNumber);
    };
    const unsigned target =
        std::min_element(info.neighbours.begin(), info.neighbours.end(), [&](const auto& a, const auto& b) {
          return rank(a) < rank(b);
        })->first;
    mergedInto[twisted] = target;
    for (const auto& [neighbour, count] : info.neighbours) {
      std::map<unsigned, int>& links = partitions[neighbour].neighbours;
      links.erase(twisted);
      if (neighbour != target) partitions[target].neighbours[neighbour] = links[target] += count;
    }
  }
  if (mergedInto.empty()) return nbTwisted;

  const auto findRoot = [&](unsigned volume) {
    while (mergedInto.contains(volume)) volume = mergedInto[volume];
    return volume;
  };
  ForEach({}, [&](Face* face, int triangle) {
    const Sides sides(face, triangle, _split);
    const unsigned back = findRoot(sides.volumes[0]), front = findRoot(sides.volumes[1]);
    if (!IsOfSplit(face, triangle) || (back == sides.volumes[0] && front == sides.volumes[1])) return;
    if (back != front)
      StoreJump(face, triangle, _split, partitions[front].windingNumber - partitions[back].windingNumber);
    else if (triangle == 0)
      face->kept = true;
    else
      SetTriangleForced(face, triangle);
  });
  return nbTwisted;
}

// ---- The tool within the cells to divide

HRESULT SplitSides::ComputeWNAndMult(int side) {
  if (!IsSolid(_split)) {
    // A solid tool has to stay closed, or its winding numbers would be lost.
    if (!IsSolid(_tool)) DesactivateUnusefulSplitOperand(true, false);
    QORPolyOverlayCombineOperator::Side wanted[2] = {};
    QORPolyOverlayCombineOperator::SetSide(side, _split, wanted);
    const int sides[2] = {wanted[0], wanted[1]};
    QORPolyOverlayWNPropagator propagator(_overlay, sides, _debug);
    propagator.SetFaceFilter(IsTriangleEnabled);
    propagator.SetOperandFilter(_tool);
    return FAILED(propagator.RunWithSides()) ? E_FAIL : S_OK;
  }

  std::map<Face*, FaceWNInfo> saved;
  RetrieveWNInfo(_overlay, saved);
  const Filter actif = [this](Face* face, int triangle) { return IsEnabledAndActif(face, triangle); };
  HRESULT code = RemoveMultOnUndividedVolumeAndFlagActif();
  if (SUCCEEDED(code)) code = Propagate(actif, -1, false);
  if (SUCCEEDED(code)) DesactivateUnusefulSplitOperand(true, false);
  if (SUCCEEDED(code) && !IsSolid(_tool)) {
    ResetWindingNumbers(_overlay, _tool);
    code = RemoveSmallElements(side, actif);
  }
  // What is left of the tool beside the cells to divide would dangle in those that are not.
  if (SUCCEEDED(code)) DesactivateUnusefulSplitOperand(false, true);
  UnsetAllFlag1Set(_overlay);
  if (FAILED(code)) return code;

  if (!_cells.AreAll()) ReactivateUndividedCell(saved);
  code = NumberVolumes(IsTriangleEnabled);
  if (FAILED(code)) {
    code = Poly::HWO::HealSolidMultAndComputeWN(_overlay, _split);
    if (SUCCEEDED(code)) code = NumberVolumes(IsTriangleEnabled);  // of the pieces, too
  }
  if (SUCCEEDED(code) && GetVolumeChange(_volume) != 0) code = E_FAIL;
  return FAILED(code) ? code : PropagateOnConnexeVolumes(side);
}

/// Makes the split operand enclose only its partitions that are to be divided.
HRESULT SplitSides::RemoveMultOnUndividedVolumeAndFlagActif() {
  const bool sparesVolumes = !_cells.AreAll() && !_overlay.GetOperand(_split)->volumes.empty();
  VolumeFiliation origins;
  if (const HRESULT code = sparesVolumes ? GetVolumeFiliation(_overlay, _split, origins) : S_OK; FAILED(code))
    return code;
  std::set<unsigned> divided;
  const auto isToDivide = [this](const QORPolyOverlayVolume* volume) { return _cells.IsToDivide(*volume); };
  for (const auto& [id, info] : GetIdPartitionInformation({})) {
    const OperandVolumes& volumes = origins[static_cast<int>(id)];
    if (info.windingNumber > 0 && (!sparesVolumes || std::any_of(volumes.begin(), volumes.end(), isToDivide)))
      divided.insert(id);
  }
  ForEach({}, [&](Face* face, int triangle) {
    if (!IsOfSplit(face, triangle)) return;
    const Sides sides(face, triangle, _split);
    const bool atBack = divided.contains(sides.volumes[0]), inFront = divided.contains(sides.volumes[1]);
    StoreJump(face, triangle, _split, inFront - atBack);
    if (!atBack && !inFront && !_cells.IsToDivide(*face)) return;
    if (triangle == 0)
      face->flags |= Face::Flag1;
    else
      face->GetTriangleStateTable()->SetMarked(triangle);
  });
  ResetWindingNumbers(_overlay, _split);
  ClearVolume(_overlay);
  return S_OK;
}

/// Disables the triangles of the tool that lie outside the split operand, and those inside it without a jump.
void SplitSides::DesactivateUnusefulSplitOperand(bool checkContacts, bool keepZeroMult) {
  ForEach(IsTriangleEnabled, [&](Face* face, int triangle) {
    if (IsOfSplit(face, triangle)) return;
    if (Sides(face, triangle, _split).TouchesInside()) {
      if (!keepZeroMult && GetTriangleFirstWN(face, triangle, _tool) == 0) StoreDisabled(face, triangle);
    } else if (!checkContacts || !HasContactWithCellToDivide(face, triangle)) {
      StoreJump(face, triangle, _tool, 0);
      ClearTriangleSideFlag(face, triangle, _tool);
      StoreDisabled(face, triangle);
    }
  });
}

bool SplitSides::HasContactWithCellToDivide(Face* face, int triangle) const {
  int corners[3];
  if (triangle == 0 || FAILED(face->mesh->GetTriangle(triangle, corners))) return false;
  for (int i = 0; i < 3; ++i)
    for (const QORPolyOverlayBar* member :
         GetPermanentCluster(FindBarOfVertexPair(face, corners[i], corners[(i + 1) % 3])))
      if (_cells.IsToDivide(*member->cell)) return true;
  return false;
}

HRESULT SplitSides::RemoveSmallElements(int side, const Filter& filter) {
  constexpr double LargestScale = 0.05;  // of the area of the largest patch beside it
  if (!_overlay.IsOperandDone(_split)) return E_FAIL;
  HRESULT code = NumberVolumes(filter);

  const double tolerance = _overlay.GetOptions().GetOverlayingTolerance();
  QORMapOfIntToInt merged;
  VolumesFilterOperator volumes(_overlay, merged);
  volumes.SetMinVolume(tolerance * tolerance * tolerance);
  // In a thin plate each piece is as thin as the plate, and none would be left.
  volumes.SetMinAcceptedThickness(std::min(2 * tolerance, SolidSizes(_overlay).GetThickness(_split)));
  volumes.SetNoAcceptedRemoval(true);
  volumes.SetDeactivateAllPatches(true);
  volumes.SetFilter([this](const std::vector<int>& windingNumbers) { return windingNumbers[_split] > 0; });
  if (SUCCEEDED(code) && tolerance > 0) code = volumes.Run();

  ScalesFilterOperator scales(_overlay);
  scales.SetAreaRatio(LargestScale);
  scales.SetTrianglesFilter([this](Face* face, int triangle) {
    return GetTriangleFirstWN(face, triangle, _tool) != 0 && Sides(face, triangle, _split).TouchesInside();
  });
  scales.SetDeactivationAction([this](Face* face, int triangle) {
    StoreJump(face, triangle, _tool, 0);
    if (!IsOfSplit(face, triangle)) StoreDisabled(face, triangle);
    return S_OK;
  });
  if (SUCCEEDED(code) && side != QORPolyBodySplitter::eBothSides) code = scales.Run();
  if (SUCCEEDED(code)) code = NumberVolumes(filter);
  return FAILED(code) ? code : UpdateMultForWNConsistency(filter);
}

/// Puts each partition on the side of the tool on which most of the tool's triangles around it have it.
HRESULT SplitSides::UpdateMultForWNConsistency(const Filter& filter) {
  std::map<int, SideInfo> counts;
  const auto isInPlay = [&](Face* face, int triangle) {
    return IsInPlay(face, triangle) && filter(face, triangle);
  };
  const HRESULT code = GetVolumesSurfaceSideInfo(
      _overlay, _tool, isInPlay, [](unsigned volume) { return volume; }, counts);
  if (FAILED(code)) return code;
  const auto sideOf = [&](unsigned volume) {
    const auto found = counts.find(static_cast<int>(volume));
    return found == counts.end() ? 0 : found->second.first > found->second.second ? -1 : 1;
  };
  ForEach(filter, [&](Face* face, int triangle) {
    const Sides sides(face, triangle, _split);
    if (sides.volumes[0] == sides.volumes[1] || !sides.TouchesInside()) return;
    const int back = sideOf(sides.volumes[0]), front = sideOf(sides.volumes[1]);
    const bool hasJump = (back != 0 && front != 0) || HasOperandInFiliation(face, triangle, _tool);
    StoreJump(face, triangle, _tool, hasJump ? SignOf(front - back) : 0);
  });
  return S_OK;
}

void SplitSides::ReactivateUndividedCell(const std::map<Face*, FaceWNInfo>& saved) {
  ForEach(IsTriangleEnabled, [&](Face* face, int triangle) {
    const FaceWNInfo& info = saved.at(face);
    const auto [back, front] = info.ofFace.empty() ? info.ofTriangles[_split][triangle] : info.ofFace[_split];
    const Sides now(face, triangle, _split);
    if (IsOfSplit(face, triangle))
      StoreJump(face, triangle, _split,
                (front > 0 || now.windings[1] > 0) - (back > 0 || now.windings[0] > 0));
  });
}

/// Gives the tool the winding number -1 in the partitions below it and +1 in those above or inside it.
HRESULT SplitSides::PropagateOnConnexeVolumes(int side) {
  constexpr unsigned Lower = 1, Upper = 2;
  struct Volume {
    unsigned bits = 0;
    unsigned ofSolidTool = 0;       ///< what the numbers that a solid tool has by itself say
    std::map<unsigned, int> jumps;  ///< of the tool, towards the neighbours inside the split operand
  };
  std::map<unsigned, Volume> volumes;
  ForEach(IsTriangleEnabled, [&](Face* face, int triangle) {
    const Sides sides(face, triangle, _split), tool(face, triangle, _tool);
    for (int i = 0; i < 2; ++i) {
      if (sides.windings[i] < 1) continue;
      Volume& volume = volumes[sides.volumes[i]];
      const int jump = (i == 0 ? 1 : -1) * GetTriangleFirstWN(face, triangle, _tool);
      if (sides.windings[1 - i] > 0) volume.jumps.emplace(sides.volumes[1 - i], jump);
      if (jump != 0) volume.bits |= jump > 0 ? Lower : Upper;
      if (GetTriangleSideFlag(face, triangle, _tool))
        volume.ofSolidTool |= tool.windings[i] > 0 ? Upper : Lower;
    }
  });

  std::vector<unsigned> open;
  for (const auto& volume : volumes) open.push_back(volume.first);
  while (!open.empty()) {
    const Volume& volume = volumes[open.back()];
    open.pop_back();
    for (const auto& [neighbour, jump] : volume.jumps) {
      unsigned& bits = volumes[neighbour].bits;
      if (jump != 0 || (volume.bits & ~bits) == 0) continue;
      bits |= volume.bits;
      open.push_back(neighbour);
    }
  }
  for (auto& [id, volume] : volumes) {
    // A lump that a solid tool does not touch still lies inside or outside it, unless it is not to be
    // divided.
    if (volume.bits == 0) volume.bits = volume.ofSolidTool;
    if (volume.bits == 0 && IsSolid(_tool) && _keepsUntouched)
      volume.bits = side == QORPolyBodySplitter::eRHS ? Lower : Upper;
    if (volume.bits == (Lower | Upper) && side != QORPolyBodySplitter::eBothSides) return E_FAIL;
  }

  const auto numberOf = [&](unsigned id) {
    const auto found = volumes.find(id);
    return found == volumes.end() || found->second.bits == 0 ? 0 : found->second.bits == Lower ? -1 : 1;
  };
  ForEach(IsTriangleEnabled, [&](Face* face, int triangle) {
    const Sides sides(face, triangle, _split);
    const int back = numberOf(sides.volumes[0]), front = numberOf(sides.volumes[1]);
    StoreJump(face, triangle, _tool, front - back);
    StoreBackWN(face, triangle, _tool, back, /*replace=*/true);
    const bool isUnreached = back == 0 && front == 0;
    if (triangle == 0) {
      face->SetBackSideExcluded(_tool, isUnreached);
      face->SetFrontSideExcluded(_tool, isUnreached);
    } else {
      SetTriangleSecondSideExcluded(face, triangle, _tool, isUnreached);
      SetTriangleFirstSideExcluded(face, triangle, _tool, isUnreached);
    }
  });
  _overlay.SetOperandDone(_tool, true);
  return S_OK;
}

}  // namespace PolyOverlay
