#pragma once

#include "GenericDistanceMinOper_DataSet.h"
#include "QORPolyFastMinimalDistance.h"

class QORPolyBody;

/// The smallest distance between the triangles of two bodies, as a length.
class QOR_EXPORT QORPolyBodyDistanceMin {
 public:
  explicit QORPolyBodyDistanceMin(const QORTolerance& tolerance = QORGetDefaultTolerance())
      : _measure(tolerance) {}
  virtual ~QORPolyBodyDistanceMin() = default;

  /// Sets the bodies. Returns E_FAIL if one is missing or has no triangles, and if there are bodies already:
  /// call `Reboot` first.
  virtual HRESULT Initialize(QORPolyBody* first, QORPolyBody* second);

  /// Sorts the triangles of a body that is measured often, since most of the time goes into that. The result
  /// comes with a reference for the caller; it is null without a body or without triangles.
  static GenericDistanceMinOper_DataSet* BuildDetachedDataSet(QORPolyBody* body);
  /// Sets the bodies by their sorted triangles, in place of `Initialize` and with its codes. The sets stay
  /// the caller's, who may release them at once.
  virtual HRESULT AttachDataSets(const GenericDistanceMinOper_DataSet* first,
                                 const GenericDistanceMinOper_DataSet* second);
  /// Makes room for other bodies; the result stays.
  virtual void DetachDataSets();

  /// Measures the distance. Returns E_FAIL without bodies.
  virtual HRESULT Run();
  /// Forgets the bodies, and the distance becomes the infinite value of the default tolerance.
  virtual void Reboot();

  double GetMinimalDistance() const { return _distance; }  ///< -1 in a new operator
  /// Gives the distance, and the closest points on the first and on the second body. Returns E_FAIL, with the
  /// distance -1, in a new operator.
  HRESULT GetResults(double& distance, QORMathPoint& first, QORMathPoint& second) const;

 private:
  QORPolyFastMinimalDistance _measure;
  bool _hasDataSets = false;
  double _distance = -1;
  QORMathPoint _onFirst, _onSecond;
};
