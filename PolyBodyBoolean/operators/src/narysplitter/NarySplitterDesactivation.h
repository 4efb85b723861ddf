#pragma once

#include <map>
#include <set>
#include <vector>

#include "PolyMap.h"
#include "PolyOverlayPatchCPBMBuilder.h"
#include "QORPolyBodyNarySplitterImpl.h"

/// Forces those patches of the splitters out of play that lie in no volume which they may divide. Each looks
/// straight down to learn where it lies. The order of the walls around a bar would not tell: where shells of
/// the solid stand on each other, rounding mixes it up.
class QORPolyBodyNarySplitter::Impl::DesactivationOperator {
 public:
  explicit DesactivationOperator(const Impl& splitter) : _splitter(splitter), _overlay(*splitter._overlay) {}
  HRESULT Run();

 private:
  using Triangle = PolyOverlay::Triangle;
  /// The ids of volume cells of the solid; 0 stands for all of a solid that has none.
  using Volumes = PolyOverlay::KeySet<unsigned>;

  void CollectFiliationOperands();
  int GetOperandSetId(const Triangle& triangle) const;
  const std::set<int>& GetOperands(const Triangle& triangle) const {
    return _operandSets[GetOperandSetId(triangle)];
  }
  bool IsOfSolid(const Triangle& triangle) const { return GetOperands(triangle).contains(SplitNumber); }
  HRESULT GetSideVolumes(const Triangle& triangle, Volumes& atBack, Volumes& inFront) const;
  bool MayDivide(const Triangle& triangle, const Volumes& volumes) const;

  /// Tells whether the patch lies in a volume that it may divide.
  HRESULT FindWhetherDivides(int patch, bool& divides);
  void DesactivatePatch(int patch);

  const Impl& _splitter;
  QORPolyBodyOverlay& _overlay;
  /// The sets of operands that triangles stand for. Set i holds just the operand i, as far as there are any.
  std::vector<std::set<int>> _operandSets;
  Poly::Map<Triangle, int> _operandSetOfTriangle;  ///< for those that stand for more than their own face
  std::shared_ptr<PolyOverlay::CPBMLayer> _patches;
};
