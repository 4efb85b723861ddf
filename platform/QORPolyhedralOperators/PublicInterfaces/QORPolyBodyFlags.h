#pragma once

#include "QORIPolyLayer.h"

class QORPolyBody;

/// How the last full check of a body's shape ended. It hangs on the body, and later edits do not change it;
/// copies start without.
class QOR_EXPORT QORPolyBodyFlags final : public QORIPolyLayer {
 public:
  static constexpr QORPolyClassId ClassId{"9D4E6F10-3B27-4A81-8C55-71E0A2C4B6D3"};
  enum GeoValidity { Failed = -2, Aborted = -1, Invalid = 0, Valid = 1 };

  QORPolyClassId GetClassId() const override { return ClassId; }

  GeoValidity GetGeoValidityFlag() const { return _geoValidity; }
  /// The body meets itself or comes too close to itself, as of the last check that got to its end.
  bool GetSelfIntersectionsFlag() const { return _selfIntersections; }
  /// 0 when the body was never checked; then the flags mean nothing.
  int GetCheckerVersion() const { return _checkerVersion; }

  void SetGeoValidityFlag(GeoValidity validity) { _geoValidity = validity; }
  void SetSelfIntersectionsFlag(bool selfIntersections) { _selfIntersections = selfIntersections; }
  void SetCheckerVersion(int version) { _checkerVersion = version; }

 private:
  GeoValidity _geoValidity = Invalid;
  bool _selfIntersections = false;
  int _checkerVersion = 0;
};

namespace Poly {

/// Made when they are first asked for.
QOR_EXPORT QORPolyBodyFlags* GetFlags(QORPolyBody& body);

}  // namespace Poly
