// The choice of a method, and the two that push a part out.
#include "QORPolyAssemblyPathExtractor.h"

#include "QORPolyAssemblyPathExtractorMultiThread.h"
#include "QORPolyAssemblyPathPlanning.h"
#include "QORPolyClashInterf.h"
#include "QORPolyCollisionInterf.h"
#include "QORPolyInterfCollisionOper.h"

namespace {

/// Pushes the part out of its deepest interference until there is none.
template <class Oper>
class PushOut : public QORIPolyAssemblyPathExtractor {
 public:
  // Works on the second operand in place: its first object is moved through trial positions and
  // put back afterwards, so the caller gets the outcome only through `result`. If pushing fails,
  // `result` still holds `start`; on E_INVALIDARG it is not written at all.
  HRESULT ExtractFromPosition(const QORMathTransformation& start, QORMathTransformation& result) override {
    if (!_second || _second->GetNbObjects() == 0) return E_INVALIDARG;
    const int id = _second->GetObjectIds().front();
    const QORBVHNodeConst* node = _second->GetObjectNode(id);
    if (!node) return E_INVALIDARG;
    // Has to be a copy taken before `Push`, which changes the position of this very object.
    const QORMathTransformation kept = _second->GetPosition(*node);
    _oper.SetFirstOperand(_first);
    _oper.SetSecondOperand(_second);
    result = start;
    const HRESULT code = Push(id, result);
    _second->ModifyTreePosition(id, kept);
    return code;
  }
  void RegisterObserver(QORPolyAssemblyPathExtractorObserver*) override {}
  void UnregisterObserver(QORPolyAssemblyPathExtractorObserver*) override {}
  void SetProgressCallback(QORProgressCallback*) override {}

 protected:
  explicit PushOut(const QORTolerance& tolerance) : _oper(tolerance) {
    _oper.CheckWaterTightness(false);
    _oper.DetectInclusion(true);
    _oper.CheckInclusionInsideOpenObjects(false);
    _oper.SetMaximalNumberOfThreads(1);
    _oper.SetMemoryConsumptionHint(Oper::HIGH);
  }
  /// How far, and in which direction, the second object has to move. False for a record of another kind.
  virtual bool GetWayOut(const QORIPolyInterference& record, double& depth,
                         QORMathVector& direction) const = 0;

  Oper _oper;

 private:
  // Each round places the object, tests it and adds one push for its deepest record. `placement`
  // is written only once a test finds no collision: S_OK if pushes were needed, S_FALSE if the
  // object was free at once.
  HRESULT Push(int id, QORMathTransformation& placement) {
    QORMathTransformation current = placement;
    // With a limit of 3 there are four tests, at 0 to 3 pushes, so the result of the third push is
    // still tested. A push computed in the last round is never tried, and the call fails.
    for (int nbPushes = 0; nbPushes <= _maxIterations; ++nbPushes) {
      if (FAILED(_second->ModifyTreePosition(id, current))) return E_FAIL;
      // The operator refuses an empty scene, in which nothing is in the way.
      if (_first && _first->GetNbObjects() == 0) return S_FALSE;
      if (FAILED(_oper.Run())) return E_FAIL;
      const auto records = _oper.GetResult();
      bool collides = false;
      double deepest = 0;
      QORMathVector push;
      // The records count from 1. A null list skips the loop and so means that nothing collides.
      for (int i = 1; records && i <= records->Size(); ++i) {
        double depth;
        QORMathVector direction;
        if ((*records)[i]->GetSecondInterferingObjectId() != id ||
            !GetWayOut(*(*records)[i], depth, direction))
          continue;
        collides = true;
        // Of equal depths the first record wins: 2, 5, 5 takes the second one. A depth of 0 never
        // gets past this line, yet `collides` is already set, so the position is not accepted as
        // free.
        if (!(depth > deepest)) continue;
        deepest = depth;
        // To touch is to collide, so the push goes a little farther than the depth.
        push = (depth + _oper.GetTolerance().GetResolution()) * direction;
      }
      if (!collides) {
        placement = current;
        return nbPushes > 0 ? S_OK : S_FALSE;
      }
      // The object collides but no record gave a push; another round would test the same position
      // again.
      if (push == QORMathVector()) return E_FAIL;
      current = QORMathTransformation(push) * current;
    }
    return E_FAIL;
  }
};

class QORPolyAssemblyClashPushOut : public PushOut<QORPolyInterfClashOper> {
 public:
  explicit QORPolyAssemblyClashPushOut(const QORTolerance& tolerance) : PushOut(tolerance) {
    _oper.ComputePenetrationVectors(true);
    _oper.SetPenetrationVectorDirection(QORPolyInterfClashOper::MoveSecondObject);
  }

 private:
  bool GetWayOut(const QORIPolyInterference& record, double& depth, QORMathVector& direction) const override {
    // Records of other kinds do not count as collisions, so a position that has only those is
    // accepted. The cast below also depends on this check.
    if (record.GetInterferenceType() != QORIPolyInterference::Clash) return false;
    QORMathVector center;
    static_cast<const QORPolyClashInterf&>(record).GetPenetrationData(depth, &direction[0], &center[0]);
    return true;
  }
};

class QORPolyAssemblyCollisionPushOut : public PushOut<QORPolyInterfCollisionOper> {
 public:
  explicit QORPolyAssemblyCollisionPushOut(const QORTolerance& tolerance) : PushOut(tolerance) {
    _oper.SetOneDirectionPerCollision(true);
  }

 private:
  bool GetWayOut(const QORIPolyInterference& record, double& depth, QORMathVector& direction) const override {
    if (record.GetInterferenceType() != QORIPolyInterference::Collision) return false;
    static_cast<const QORPolyCollisionInterf&>(record).GetPenetrationData(depth, direction);
    // A depth of 0 would not exceed the initial `deepest` in `Push`, which would then give up for
    // want of a push.
    depth = std::max(depth, _oper.GetTolerance().GetLengthEpsilon());  // what only touches is pushed as well
    // `Push` moves the second object, which has to go against the direction that the record gives.
    direction = -direction;
    return true;
  }
};

}  // namespace

QORPolyAssemblyPathExtractor::QORPolyAssemblyPathExtractor(Method method, const QORTolerance& tolerance,
                                                           QORPolyAssemblyPathPlanning* problem,
                                                           int nbThreads)
    : _method(method), _problem(problem) {
  // The concentric methods need a problem that is not 2D. Without one they fall back to the clash
  // push-out without notice, as does every other method; only the concentric search uses
  // `nbThreads`.
  if (method == CollisionPushOut)
    _implementation = std::make_unique<QORPolyAssemblyCollisionPushOut>(tolerance);
  else if ((method == ConcentricSearch || method == ConcentricSearchMT) && problem && !problem->CastTo2D())
    _implementation =
        std::make_unique<QORPolyAssemblyPathExtractorMultiThread>(*problem, tolerance, nbThreads);
  else
    _implementation = std::make_unique<QORPolyAssemblyClashPushOut>(tolerance);
}
