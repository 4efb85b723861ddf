#pragma once

#include <map>
#include <memory>
#include <vector>

#include "PolyHWOIPatchInfo.h"
#include "PolyOverlayForward.h"

class QORTolerance;

namespace Poly::HWO {

class OverlayPatchInfo;

/// The tolerant patches of one operand, numbered from a given id.
class OperandPatchInfo : public IPatchInfo {
 public:
  explicit OperandPatchInfo(unsigned firstId) : _firstId(firstId) {}

  int GetPatchId(const Poly::Triangle& triangle) const override;
  const std::set<Poly::Triangle>& GetSelfIntersectionTriangles() const override { return _selfIntersections; }
  unsigned GetPatchSize(int id) const override;
  unsigned GetNbPatches() const override { return static_cast<unsigned>(_sizes.size()); }

 private:
  friend class OverlayPatchInfo;
  friend HRESULT BuildOperandPatchInfo(QORPolyOverlayOperand&, double, int, const QORTolerance&, unsigned,
                                       std::shared_ptr<OperandPatchInfo>&);
  friend HRESULT BuildOverlayPatchInfo(QORPolyBodyOverlay&, double, int, const QORTolerance&,
                                       OverlayPatchInfo&);

  HRESULT FindSelfIntersections(const QORPolyOverlayOperand& operand, double distance, int offsetSign,
                                const QORTolerance& tolerance);
  HRESULT BuildPatches(const QORPolyOverlayOperand& operand);

  unsigned _firstId;
  std::map<unsigned, std::vector<int>> _patchOfTriangle;  ///< by the id of the face, then by triangle
  std::vector<unsigned> _sizes;
  std::set<Poly::Triangle> _selfIntersections;
};

/// Those of all operands, numbered from 0.
class OverlayPatchInfo final : public OperandPatchInfo {
 public:
  OverlayPatchInfo() : OperandPatchInfo(0) {}

  /// Takes the triangles away from the operand's patches.
  void Merge(OperandPatchInfo& operand);
};

/// Makes the faces of the operand manifold, thickens it by the distance, and makes patches of what neither
/// meets another part nor folds. The sign is that of `TolerantContactFilter::SetOffsetSign`.
HRESULT BuildOperandPatchInfo(QORPolyOverlayOperand& operand, double distance, int offsetSign,
                              const QORTolerance& tolerance, unsigned firstId,
                              std::shared_ptr<OperandPatchInfo>& info);
/// The same for all operands, for contacts between different faces: one with a single face is not tested for
/// what meets or folds. Runs on several threads.
HRESULT BuildOverlayPatchInfo(QORPolyBodyOverlay& overlay, double distance, int offsetSign,
                              const QORTolerance& tolerance, OverlayPatchInfo& info);

}  // namespace Poly::HWO
