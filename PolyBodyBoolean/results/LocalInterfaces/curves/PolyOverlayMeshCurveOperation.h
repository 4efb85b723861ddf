#pragma once

#include "PolyOverlayOperation.h"

class QORPolyMeshCurve;
class QORPolyMeshPoint;

// Two operations that tell where the contacts of an overlay lie on the faces of one operand, without cutting
// anything. The meshes are those of its working body. Of several faces that hold a contact, the one with the
// smallest id is taken; contacts on its wires and free vertices are left out.
namespace PolyOverlay {

/// Makes a mesh curve of each longest chain of segments that stays on one pair of cells.
class MeshCurveOperation : public OverlayOperation {
 public:
  class Receiver {
   public:
    virtual ~Receiver() = default;
    virtual void Begins(QORPolyBodyOverlay&, const QORMathTransformation*, QORPolyOverlayDebug*) {}
    virtual void Ends(HRESULT) {}
    virtual void BeginCurve() {}
    /// `previous` is the segment that leads to the point, null at the first one.
    virtual void AddPoint(int /*vertex*/, QORPolyOverlaySegment* /*previous*/, QORPolyOverlayPoint*) {}
    /// The cells of the first and of the second operand. A receiver that keeps the curve adds a reference.
    virtual void EndCurve(QORPolyMeshCurve&, QORPolyOverlayCell* /*first*/, QORPolyOverlayCell* /*second*/) {}
  };

  /// Mesh curves are always editable, so the last argument changes nothing.
  MeshCurveOperation(Receiver& receiver, unsigned operand, bool /*forceEditable*/)
      : _receiver(receiver), _operand(static_cast<int>(operand)) {}

  /// S_FALSE when there is no curve.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override;

 private:
  Receiver& _receiver;
  int _operand;
};

/// Makes a mesh point of each point at which no segment ends.
class MeshPointOperation : public OverlayOperation {
 public:
  class Receiver {
   public:
    virtual ~Receiver() = default;
    virtual void Begins(QORPolyBodyOverlay&, const QORMathTransformation*, QORPolyOverlayDebug*) {}
    virtual void Ends(HRESULT) {}
    virtual void AddMeshPoint(QORPolyMeshPoint&, QORPolyOverlayPoint*) {}
  };

  MeshPointOperation(Receiver& receiver, unsigned operand)
      : _receiver(receiver), _operand(static_cast<int>(operand)) {}

  /// S_FALSE when there is no such point.
  HRESULT Run(QORPolyBodyOverlay& overlay, const QORMathTransformation* transformation,
              QORPolyOverlayDebug* debug) override;

 private:
  Receiver& _receiver;
  int _operand;
};

}  // namespace PolyOverlay
