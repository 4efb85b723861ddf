#pragma once

#include "QORExport.h"

class QORPolyExactArithmetic;
class QORPolySpatialPartition2D;
class QORPolyExactCoordinateInterface2D;
class QORSoftwareConfiguration;
class QORTolerance;

/// Settings that the operators on planar graphs share. Keeps pointers only: nothing is owned.
class QOR_EXPORT QORPolyPolygonOverlayOptions2D {
 public:
  QORPolyPolygonOverlayOptions2D() = default;
  /// Stored positions are taken as they are, in every mode of the arithmetic, and their signs are exact. The
  /// operators sweep the plane and need no partition; one that a caller has at hand does no harm.
  explicit QORPolyPolygonOverlayOptions2D(const QORPolyExactArithmetic&,
                                          const QORPolySpatialPartition2D* = nullptr) {}

  /// All geometric questions go to this object and positions are never read. Null: stored positions decide.
  void SetBentleyOttmann(QORPolyExactCoordinateInterface2D* coordinates) { _coordinates = coordinates; }
  QORPolyExactCoordinateInterface2D* GetBentleyOttmann() const { return _coordinates; }
  /// Kept for whoever asks; no operator rounds by it.
  void SetGMTolerance(const QORTolerance* tolerance) { _tolerance = tolerance; }
  const QORTolerance* GetGMTolerance() const { return _tolerance; }

  void SetSoftwareConfiguration(const QORSoftwareConfiguration* configuration) {
    _configuration = configuration;
  }
  const QORSoftwareConfiguration* GetSoftwareConfiguration() const { return _configuration; }

 private:
  QORPolyExactCoordinateInterface2D* _coordinates = nullptr;
  const QORSoftwareConfiguration* _configuration = nullptr;
  const QORTolerance* _tolerance = nullptr;
};
