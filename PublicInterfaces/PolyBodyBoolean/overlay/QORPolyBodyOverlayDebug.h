#pragma once

#include <map>
#include <string>
#include <type_traits>

#include "PolyOverlayStages.h"
#include "QORListValQORMathPoint.h"
#include "QORResult.h"

class QORPolyBody;

/// Lets a caller watch the runs of an overlay operator: it holds the caller's callbacks, each under the name
/// of its kind. Give it to the operator's options with `SetDebugOverlay`.
///
/// Nothing is owned. This object and the callbacks must outlive every run that uses them, and a copy names
/// the same callbacks. They are called on the thread that runs the operator.
class QOR_EXPORT QORPolyBodyOverlayDebug {
 public:
  /// Is shown the state of the overlay between stages. Each question is asked first; only when it answers
  /// true are the data made and handed to the operation below it, once for each operand.
  class QOR_EXPORT Callbacks {
   public:
    using OperationType = Poly::Overlay::Debug::OperationType;

    static std::string GetName() { return "BuildCallbacks"; }

    virtual bool DoBuildOperandBodies(OperationType, unsigned /*stage*/) { return false; }
    virtual void OverlayOperandBody(unsigned /*operand*/, QORPolyBody&) {}

    virtual bool DoBuildPoints(OperationType, unsigned /*stage*/) { return false; }
    virtual void OverlayPoints(unsigned /*operand*/, QORListValQORMathPoint& /*points*/) {}

    virtual bool DoBuildSegments(OperationType, unsigned /*stage*/) { return false; }
    /// The list holds two points for each segment.
    virtual void OverlaySegments(unsigned /*operand*/, QORListValQORMathPoint& /*ends*/) {}

    /// Bodies of segments and patches are made only in an overlay of two operands.
    virtual bool DoBuildSegmentBodies(OperationType, unsigned /*stage*/) { return false; }
    virtual void OverlaySegmentBody(unsigned /*operand*/, QORPolyBody&) {}

    virtual bool DoBuildPatchBodies(OperationType, unsigned /*stage*/) { return false; }
    virtual void OverlayPatchBody(unsigned /*operand*/, QORPolyBody&) {}

    /// All questions of this stage have been asked.
    virtual void Done() {}

   protected:
    virtual ~Callbacks() = default;
  };

  /// Is told when each stage begins and ends.
  class QOR_EXPORT StageCallBack {
   public:
    static std::string GetName() { return "StageCallBack"; }

    virtual ~StageCallBack() = default;

    virtual void ReactBeginStage(Poly::Overlay::Debug::NarySplitterStage) {}
    virtual void ReactBeginStage(Poly::Overlay::Debug::IterativeStage) {}
    virtual void ReactBeginStage(Poly::Overlay::Debug::HWOStage) {}
    virtual void ReactBeginStage(Poly::Overlay::Debug::ContactStage) {}
    virtual void ReactBeginStage(Poly::Overlay::Debug::PropagateStage) {}
    virtual void ReactBeginStage(Poly::Overlay::Debug::OverlayStage) {}
    virtual void ReactBeginStage(Poly::Overlay::Debug::GeneralStage) {}

    virtual void ReactToEndStage(Poly::Overlay::Debug::NarySplitterStage) {}
    virtual void ReactToEndStage(Poly::Overlay::Debug::IterativeStage) {}
    virtual void ReactToEndStage(Poly::Overlay::Debug::HWOStage) {}
    virtual void ReactToEndStage(Poly::Overlay::Debug::ContactStage) {}
    virtual void ReactToEndStage(Poly::Overlay::Debug::PropagateStage) {}
    virtual void ReactToEndStage(Poly::Overlay::Debug::OverlayStage) {}
    virtual void ReactToEndStage(Poly::Overlay::Debug::GeneralStage) {}
  };

  /// Is shown small bodies from the computation of winding numbers. They live for the call.
  class QOR_EXPORT WNPropagateObserver {
   public:
    static std::string GetName() { return "WNPropagateObserver"; }

    virtual ~WNPropagateObserver() = default;

    virtual void CaptureVertexFan(QORPolyBody&, unsigned /*index*/, HRESULT /*result*/) {}
    virtual void CaptureBar(QORPolyBody&, unsigned /*index*/, HRESULT /*result*/) {}
    /// After a failure: a face or a triangle that was reached, with the numbers of the first two operands on
    /// its two sides. The back is the side to which the normal points.
    virtual void ReceiveWindingNumbers(QORPolyBody&, const int /*front*/[2], const int /*back*/[2]) {}
  };

  /// Is shown the pairs of triangles that lie on each other within the tolerance.
  class QOR_EXPORT OverlapObserver {
   public:
    static std::string GetName() { return "OverlapObserver"; }

    virtual ~OverlapObserver() = default;
    virtual void Begin(double /*overlayingTolerance*/, double /*reclassificationTolerance*/) {}
    /// The corners of the first triangle, then those of the second.
    virtual HRESULT ReportPair(unsigned /*id*/, const QORMathPoint /*corners*/[6]) { return S_OK; }
    virtual void ReactToPair(unsigned /*id*/) {}
    virtual void End(HRESULT) {}
  };

  /// Callbacks by the name of their kind. Each pointer is one to the interface of that kind.
  using Registry = std::map<std::string, void*>;

  /// Returns the value of the environment variable DebugQORPolyBodyOverlay, 0 when it is not set. With any
  /// other value operators report their stages on the standard output.
  static int Level();

  /// Stores the callback of a kind, as in `debug.Set<QORPolyBodyOverlayDebug::StageCallBack>(&mine)`. Null
  /// takes it away.
  template <class Kind>
  void Set(std::type_identity_t<Kind>* callback) {
    if (callback)
      _registry[Kind::GetName()] = callback;
    else
      _registry.erase(Kind::GetName());
  }
  /// Returns the callback of a kind, or null when there is none.
  template <class Kind>
  Kind* Get() const {
    const auto found = _registry.find(Kind::GetName());
    return found == _registry.end() ? nullptr : static_cast<Kind*>(found->second);
  }
  const Registry& GetRegistry() const { return _registry; }

 private:
  Registry _registry;
};
