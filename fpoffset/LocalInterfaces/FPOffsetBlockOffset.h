#pragma once

#include "FPOffsetCoveredContacts.h"
#include "FPOffsetOpenSpace.h"

class QORPolyBodyOverlay;
class QORPolyOverlayFace;

namespace Poly::FPOffset {

/// The stages of one offset, to be called in their order. Each throws `ExceptionHR`.
///
/// A solid shrinks as the space around it grows: then the winding number of "the solid" is 1 outside it and 0
/// inside, and what is free at the end is the result.
class BlockOffset {
 public:
  /// For the shake see `FPOffsetDirections`; with one, nothing stays uncut that can be cut in time. If there
  /// are so many crossings, covered triangles are left out before these are searched for.
  BlockOffset(const Operand& operand, const Options& options, double shake, double manyCrossings = 1e7);

  /// Labels the base, adds the blocks, and makes all that the one face of an overlay.
  void AddBlocks();
  /// Cuts the triangles along each other.
  void MakeConformal();
  /// Null when the offset has to be tried again with another shake.
  zul::SharedPtr<QORPolyBody> Extract();

 private:
  class ConformityObserver;

  ThreadMode GetThreadMode() const { return _options.IsMTOn() ? AllThreads : CallingThread; }
  /// The pair far away from everything.
  WindingPair GetOutside() const { return {_shrinksSolid ? 1 : 0, 0}; }
  void BuildOverlay();
  void RemoveCoveredTriangles();
  void RemoveCoveredContacts(CoveredContacts::Contacts& contacts);
  QORPolyOverlayFace& GetOffsetFace() const;
  /// Puts the result where the body is, without what rounding has flattened, which would cross its
  /// neighbours.
  void MoveBack();
  void Dump(const char* prefix) const;

  const Operand& _operand;
  const Options& _options;
  const double _shake;
  const double _manyCrossings;
  const bool _shrinksSolid;
  FPOffsetCellIndex _cells;
  BlockMesh _blocks;                      ///< its labels and filiations go on with the overlay's mesh
  std::unique_ptr<WindingProbe> _probe;   ///< null unless triangles stay crossed where they are covered
  std::unique_ptr<OpenSpace> _openSpace;  ///< null unless covered triangles have been left out
  bool _isTooDense = false;               ///< the triangles would take too long to cut
  std::shared_ptr<QORPolyBodyOverlay> _overlay;  ///< null when there is no triangle
};

}  // namespace Poly::FPOffset
