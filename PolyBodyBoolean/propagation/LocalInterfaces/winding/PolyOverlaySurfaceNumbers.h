#pragma once

#include <functional>
#include <map>
#include <optional>
#include <vector>

#include "PolyOverlaySheets.h"
#include "PolyOverlaySpaceGraph.h"
#include "QORResult.h"

namespace PolyOverlay {

struct SideInfo;

/// The winding numbers of a surface, in an overlay of two operands. They tell its two sides apart. The
/// *lower* side of one of its triangles is that with the smaller number: the back when the jump is positive.
/// It gets the number 0, and from there the numbers are carried over all that hangs together around bars,
/// except at the border of the surface, where its two sides meet.
class SurfaceNumbers {
 public:
  using Face = QORPolyOverlayFace;
  using Filter = std::function<bool(Face*, int triangle)>;

  /// `sides` are the wanted ones of both operands, as `QORPolyOverlayWNPropagator` has them. The numbers of
  /// the other operand must be there.
  SurfaceNumbers(QORPolyBodyOverlay& overlay, int surface, const int sides[2], bool isOtherSolid,
                 Filter accepts);
  /// E_ABORT when the surface does not part the other operand into two sides.
  HRESULT Run(const std::function<unsigned(unsigned)>& volumeIdMap);

 private:
  /// The accepted triangles around a bar at which the surface ends, its own one first.
  using Rim = std::vector<OrientedTriangle>;

  bool IsTolerated() const;
  HRESULT ReadSides(const std::map<int, SideInfo>& sides,
                    const std::function<unsigned(unsigned)>& volumeIdMap, Face* face, int triangle) const;
  void GatherBars();
  int GetJump(const OrientedTriangle& triangle, int operand) const;

  void Seed(int side, int value);
  void Fix(int side, int value);
  void SeedTriangles();
  void SeedDeferred();
  HRESULT SeedInVolumes();
  void CarryAcross(const Rim& rim);
  void FlipOther(int sheet);
  void Store() const;

  QORPolyBodyOverlay& _overlay;
  const int _surface, _other;
  const int* _sides;
  const bool _isOtherSolid;
  const Filter _accepts;

  OverlaySheets _sheets;
  std::optional<SpaceGraph> _graph;
  std::vector<Rim> _rims;
  std::vector<std::vector<int>> _rimsOf;  ///< by sheet of the surface
  std::vector<int> _openRims;             ///< their own sheet has its number
  /// The sheets at the border of the surface that get no number from there.
  std::vector<int> _deferred, _flipped;
  bool _flips = false;  ///< the other operand is turned over on the sheets that are reached
};

}  // namespace PolyOverlay
