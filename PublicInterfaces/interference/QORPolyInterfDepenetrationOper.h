#pragma once

#include <optional>

#include "QORMathTransformation.h"
#include "QORPolyBody.h"
#include "QORPolyInterfDepenetrationList.h"
#include "QORPolyInterfDepenetrationOperObserver.h"
#include "QORProgressCallback.h"
#include "QORTolerance.h"
#include "QORechExt.h"

/// Tells how far and in which direction the vertices of two solids that overlap have to move to come apart:
/// each goes to the nearest point of the other body's surface around their common region. Where a body has no
/// vertex in a region, the ends of its edges through that region get the shortest way from these edges to the
/// other body, which may fall a little short.
///
/// It speaks of the vertices and edges of the bodies, not of those of their meshes: bodies without any get no
/// answer.
class QOR_EXPORT QORPolyInterfDepenetrationOper {
 public:
  explicit QORPolyInterfDepenetrationOper(const QORTolerance& tolerance = QORGetDefaultTolerance());
  ~QORPolyInterfDepenetrationOper();
  QORPolyInterfDepenetrationOper(const QORPolyInterfDepenetrationOper&) = delete;
  QORPolyInterfDepenetrationOper& operator=(const QORPolyInterfDepenetrationOper&) = delete;

  /// The bodies are counted and the positions, which may be null, are copied. The last result is dropped.
  /// E_INVALIDARG, with nothing changed, when the tags are equal.
  HRESULT SetOperands(QORPolyBody& first, const QORMathTransformation* firstPosition, int firstTag,
                      QORPolyBody& second, const QORMathTransformation* secondPosition, int secondTag);
  /// It can stop the run, with E_ABORT, while the common space is computed.
  void SetProgressCallback(QORProgressCallback* progress) { _progress = progress; }
  void SetExtension(QORechExt* extension) { _extension = extension; }
  void RegisterObserver(QORPolyInterfDepenetrationOperObserver* observer) { _observers.Register(observer); }
  void UnregisterObserver(QORPolyInterfDepenetrationOperObserver* observer) {
    _observers.Unregister(observer);
  }

  /// E_FAIL without operands.
  HRESULT Run();
  /// Null when no region has a vertex to move.
  zul::SharedPtr<QORPolyInterfDepenetrationList> GetResult();

  // These are kept and given back; they change no result.
  void SetClearance(double clearance) { _clearance = clearance; }
  double GetClearance() const { return _clearance; }
  void ActivateReprojection(bool on = true) { _reprojects = on; }
  bool IsReprojectionActivated() const { return _reprojects; }
  void ActivateRatioComputation(bool on, double ratio, double convergenceTolerance) {
    _computesRatio = on;
    _ratio = ratio;
    _convergenceTolerance = convergenceTolerance;
  }
  bool IsRatioComputationActivated() const { return _computesRatio; }
  double GetRatio() const { return _ratio; }
  double GetConvergenceTolerance() const { return _convergenceTolerance; }

 private:
  struct Operand {
    zul::SharedPtr<QORPolyBody> body;
    std::optional<QORMathTransformation> position;
    int tag = 0;
  };

  HRESULT FindRegions();

  const QORTolerance _tolerance;
  Operand _operands[2];
  zul::SharedPtr<QORProgressCallback> _progress;
  zul::SharedPtr<QORPolyInterfDepenetrationList> _result;
  QORPolyInterfDepenetrationOperObserver::List _observers;
  zul::SharedPtr<QORechExt> _extension;
  double _clearance = -1.0, _ratio = 0.0, _convergenceTolerance = 0.0;
  bool _reprojects = false, _computesRatio = false;
};
