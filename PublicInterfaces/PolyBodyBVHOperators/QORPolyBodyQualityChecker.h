#pragma once

#include "QORIPolySurfaceVertexLine.h"
#include "QORMathConstants.h"
#include "QORPolyBody.h"
#include "QORPolyObserver.h"
#include "QORSoftwareConfiguration.h"
#include "QORTolerance.h"

/// Looks for folds: sharp turns along edges, inside the meshes of faces, and where two faces meet. The angles
/// count from 0 for what goes straight on to pi for what lies back on itself.
class QOR_EXPORT QORPolyBodyQualityChecker {
 public:
  /// Gets what is found, on the calling thread.
  class QOR_EXPORT Observer : public QORPolyObserver<Observer> {
   public:
    /// Vertices of the curve, which is the edge's first one.
    virtual void AddFoldPointsOnCurve(QORPolyEdge* edge, QORIPolyCurve* curve,
                                      const QORRawCollint& points) = 0;
    /// Bar i runs between the mesh vertices bars[0][i] and bars[1][i].
    virtual void AddFoldBarsOnSurface(QORPolyFace* face, const QORRawCollint bars[2]) = 0;
    /// The same bars on both faces: bar i runs between bars[k][0][i] and bars[k][1][i] in the mesh of face k,
    /// where the edge has line k. The volume is null for faces that bound none.
    virtual void AddFoldBarsBetweenSurfaces(QORPolyEdge* edge, QORPolyFace* const faces[2],
                                            QORIPolySurfaceVertexLine* const lines[2], QORPolyVolume* volume,
                                            const QORRawCollint bars[2][2]) = 0;
    /// So many percent, of 100, are done. The run goes on whatever the answer.
    virtual unsigned char SetProgress(double /*done*/, double /*total*/) { return true; }
  };

  /// The configuration is held; folds are the same at every level.
  explicit QORPolyBodyQualityChecker(const QORTolerance& tolerance = QORGetDefaultTolerance(),
                                     const QORSoftwareConfiguration* configuration = nullptr)
      : _tolerance(tolerance), _configuration(configuration) {}

  /// Radians; larger angles are folds. A right angle at first.
  void SetAngularThresholdInsideCurve(double angle) { _insideCurve = angle; }
  void SetAngularThresholdInsideSurface(double angle) { _insideSurface = angle; }
  void SetAngularThresholdBetweenSurfaces(double angle) { _betweenSurfaces = angle; }
  /// Null and observers that are there already are ignored.
  void RegisterObserver(Observer* observer) { _observers.Register(observer); }
  void UnregisterObserver(const Observer* observer) { _observers.Unregister(observer); }

  /// 0: no folds, 1: some; E_FAIL when some element could not be read: all others were examined.
  HRESULT Run(const QORPolyBody& body) const;

 private:
  class Examination;

  QORTolerance _tolerance;
  zul::SharedPtr<const QORSoftwareConfiguration> _configuration;
  double _insideCurve = QORPIBY2, _insideSurface = QORPIBY2, _betweenSurfaces = QORPIBY2;
  Observer::List _observers;
};
