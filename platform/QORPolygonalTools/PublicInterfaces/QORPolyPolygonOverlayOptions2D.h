#pragma once

#include "QORExport.h"

class QORPolyExactArithmetic;
class QORPolySpatialPartition2D;
class QORPolyBarIntersector2D;
class QORPolyExactCoordinateInterface2D;
class QORSoftwareConfiguration;

/// Settings that the operators on planar graphs share. Keeps pointers only: nothing is owned.
class QOR_EXPORT QORPolyPolygonOverlayOptions2D {
 public:
  QORPolyPolygonOverlayOptions2D() = default;
  explicit QORPolyPolygonOverlayOptions2D(const QORPolyExactArithmetic&, QORPolySpatialPartition2D* = nullptr,
                                          QORPolyBarIntersector2D* intersector = nullptr)
      : _intersector(intersector) {}

  /// All geometric questions go to this object and positions are never read. Null: stored positions decide.
  void SetBentleyOttmann(QORPolyExactCoordinateInterface2D* coordinates) { _coordinates = coordinates; }
  QORPolyExactCoordinateInterface2D* GetBentleyOttmann() const { return _coordinates; }
  void SetSoftwareConfiguration(const QORSoftwareConfiguration* configuration) {
    _configuration = configuration;
  }
  const QORSoftwareConfiguration* GetSoftwareConfiguration() const { return _configuration; }
  /// A new bar between two vertices that have one already joins it at once.
  void SetForceMergeDuplicatedNewBar(bool on) { _mergesNewBars = on; }
  bool IsForceMergeDuplicatedNewBar() const { return _mergesNewBars; }
  QORPolyBarIntersector2D* GetIntersector() const { return _intersector; }

 private:
  QORPolyExactCoordinateInterface2D* _coordinates = nullptr;
  QORPolyBarIntersector2D* _intersector = nullptr;
  const QORSoftwareConfiguration* _configuration = nullptr;
  bool _mergesNewBars = false;
};
