#pragma once

#include <memory>

#include "QORPolyBodyVolumeObserver.h"
#include "QORResult.h"
#include "QORTolerance.h"

/// Measures the volume of a solid body, its centre of gravity and its inertia, for a density of 1.
///
/// Cavities count as what they are: holes. Results are as precise for a body far from the origin as for one
/// close to it. An object serves one thread at a time and any number of computations.
class QOR_EXPORT QORPolyBodyVolume {
 public:
  explicit QORPolyBodyVolume(bool computeInertia = false) : _computesInertia(computeInertia) {}
  ~QORPolyBodyVolume();
  QORPolyBodyVolume(const QORPolyBodyVolume&) = delete;
  QORPolyBodyVolume& operator=(const QORPolyBodyVolume&) = delete;

  /// The whole body, or one of its volumes, as it lies or moved. A mirroring transformation keeps the volume
  /// positive.
  ///
  /// S_FALSE, with volume 0 and the centre as it was, when there is nothing to measure: the body is no solid,
  /// is inside out or has a solid that is, has triangles that turn different ways, has no faces, or encloses
  /// less than the cube of the length epsilon. E_FAIL for a face without triangle mesh and for coordinates
  /// that are not finite.
  ///
  /// A body that is declared solid, or has volumes, is measured as it is, even if it is open or a part of it
  /// is inside out; any other counts as solid when it is closed. An open body that has a geometric diagnosis
  /// gets the error 0x10000084 there, which is an edit as far as threads are concerned.
  HRESULT ComputeBodyVolumeAndInertia(const QORPolyBody& body, const QORPolyVolume* volumeCell,
                                      const QORMathTransformation* transformation, QORMathPoint& center,
                                      double& volume,
                                      const QORTolerance& tolerance = QORGetDefaultTolerance());
  HRESULT ComputeBodyVolumeAndInertia(const QORPolyBody& body, QORMathPoint& center, double& volume,
                                      const QORTolerance& tolerance = QORGetDefaultTolerance()) {
    return ComputeBodyVolumeAndInertia(body, nullptr, nullptr, center, volume, tolerance);
  }
  HRESULT ComputeBodyVolumeAndInertia(const QORPolyBody& body, const QORMathTransformation* transformation,
                                      QORMathPoint& center, double& volume,
                                      const QORTolerance& tolerance = QORGetDefaultTolerance()) {
    return ComputeBodyVolumeAndInertia(body, nullptr, transformation, center, volume, tolerance);
  }
  HRESULT ComputeBodyVolumeAndInertia(const QORPolyBody& body, const QORPolyVolume* volumeCell,
                                      QORMathPoint& center, double& volume,
                                      const QORTolerance& tolerance = QORGetDefaultTolerance()) {
    return ComputeBodyVolumeAndInertia(body, volumeCell, nullptr, center, volume, tolerance);
  }

  /// The inertia tensor about the centre of gravity, along the axes of the result's frame, that the last
  /// successful computation found. E_FAIL when there was none, or inertia was not asked for.
  HRESULT GetInertiaMatrix(QORMath3x3Matrix& inertia) const;

  void SetObserver(std::unique_ptr<QORPolyBodyVolumeObserver> observer);
  QORPolyBodyVolumeObserver* GetObserver() const { return _observer.get(); }

 private:
  QORMath3x3Matrix _inertia;
  bool _computesInertia;
  bool _hasInertia = false;
  std::unique_ptr<QORPolyBodyVolumeObserver> _observer;
};
