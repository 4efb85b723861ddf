#pragma once

#include "GenericDistanceMinOper_DataSet.h"
#include "QORPolyFastMinimalDistance.h"

class QORPolyBody;

/// The smallest distance between the triangles of two bodies, as a length.
class QOR_EXPORT QORPolyBodyDistanceMin {
 public:
  explicit QORPolyBodyDistanceMin(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _measure(tolerance) {}

  /// E_FAIL without a body, when one has no triangles, and when there are bodies already: `Reboot` first.
  HRESULT Initialize(QORPolyBody* first, QORPolyBody* second);

  /// For a body that is measured often: most of the time goes into this. With a reference for the caller;
  /// null without a body or without triangles.
  static GenericDistanceMinOper_DataSet* BuildDetachedDataSet(QORPolyBody* body);
  /// In place of `Initialize`, with its codes. The sets stay the caller's, who may release them at once.
  HRESULT AttachDataSets(const GenericDistanceMinOper_DataSet* first,
                         const GenericDistanceMinOper_DataSet* second);
  /// Makes room for other bodies; the result stays.
  void DetachDataSets();

  /// E_FAIL without bodies.
  HRESULT Run();
  /// Forgets the bodies, and the distance becomes the infinite value of the default tolerance.
  void Reboot();

  double GetMinimalDistance() const { return _distance; }  ///< -1 in a new operator
  /// The closest points lie on the first and on the second body. E_FAIL, and the distance -1, in a new
  /// operator.
  HRESULT GetResults(double& distance, QORMathPoint& first, QORMathPoint& second) const;

 private:
  QORPolyFastMinimalDistance _measure;
  bool _hasDataSets = false;
  double _distance = -1;
  QORMathPoint _onFirst, _onSecond;
};
