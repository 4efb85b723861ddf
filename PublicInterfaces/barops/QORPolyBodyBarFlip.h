#pragma once

#include <memory>

#include "QORIPolyTriangleCache.h"
#include "QORResult.h"

class QORPolyBody;
class QORProgressCallback;

/// Improves the triangles of a body by flipping bars inside its faces, one face after the other; see
/// `QORPolyBarFlip`. No vertex moves. **Without filters, flips change the shape wherever a face is curved.**
///
/// The operator holds a reference on all that it is given.
class QOR_EXPORT QORPolyBodyBarFlip {
 public:
  using TriangleDataManager = QORIPolyTriangleCache<0>::TriangleDataManager;
  using Triangle_Data = QORIPolyTriangleCache<0>::Triangle_Data;

  /// Like `QORPolyBarFlip::Filter`, but it is told the position of the face in the body, from 1. Factories
  /// hand one reference to the caller.
  class QOR_EXPORT Filter : public virtual QORPolyRefCounted {
   public:
    virtual bool IsTriangleEligible(int /*face*/, const Triangle_Data& /*triangle*/) { return true; }
    virtual bool IsFlipValid(int face, const int vertices[], const QORMathPoint points[],
                             const int valences[]) = 0;

    static Filter* CreateDistanceFilter(double distance);
    static Filter* CreateNormalAngleFilter(double angle);
    static Filter* CreateShapeFactorValenceFilter(double shapeFactor, bool valence);
  };

  explicit QORPolyBodyBarFlip(TriangleDataManager* manager, Filter* filter = nullptr);
  ~QORPolyBodyBarFlip();
  QORPolyBodyBarFlip(const QORPolyBodyBarFlip&) = delete;
  QORPolyBodyBarFlip& operator=(const QORPolyBodyBarFlip&) = delete;

  void AddFilter(Filter* filter);
  void RemoveFilter(Filter* filter);
  void AddDistanceFilter(double distance);
  void AddNormalAngleFilter(double angle);
  void AddShapeFactorValenceFilter(double shapeFactor, bool valence);
  void SetTriangleDataManager(TriangleDataManager* manager);
  /// A refusal ends the run with S_OK.
  void SetProgressCallback(QORProgressCallback* callback);

  /// E_FAIL without a manager and at a mesh that is not editable; the faces before it stay flipped.
  HRESULT Run(QORPolyBody& body);

  /// Flips by the shape factor, under the three standard filters. The callback may be null.
  static HRESULT ApplyBarFlip(QORPolyBody& body, QORProgressCallback* callback, double normalAngle,
                              double distance, double shapeFactor, bool valence);

 private:
  class Impl;
  std::unique_ptr<Impl> _impl;
};
