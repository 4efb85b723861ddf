#pragma once

#include <memory>
#include <vector>

#include "QORExport.h"
#include "QORResult.h"

/// Finds where the error quadrics of two nodes together are least: the place for the node that is left when
/// the bar between them collapses (the method of Garland and Heckbert).
///
/// A position has d coordinates, x, y, z and up to two more. All blocks hold a symmetric matrix as its lower
/// triangle by rows (A00, A10, A11, A20, ...):
///
///     position block   A (d by d), b (d), c     for Q(x) = x'Ax + 2b'x + c
///     data block       D (m by m), e (m)        for the m values s of one layer, such as a normal
///     cross block      C (m rows of d)          which belong to the least of s'Ds + 2s'(Cx + e)
///
/// The position and the error come from the position blocks alone; the values of the layers follow the
/// position. Blocks are added up when they are set, so they need not stay.
class QOR_EXPORT QORPolyQMSolver {
 public:
  static constexpr int MaxDimension = 5, MaxLayerSize = 3;

  /// Null unless the dimension is 3 to `MaxDimension` and the number of layers not negative.
  static std::unique_ptr<QORPolyQMSolver> New(int dimension, int nbLayers);

  /// Takes the position blocks of the two nodes.
  void SetCoefficients(const double* first, const double* second);
  /// How many values a layer, from 0, has. With none, as at first, the layer is not placed. A layer has one
  /// set of values, so the count of sets is 1 and the set below is 0.
  void SetLayerSize(int size, int layer, int nbSets = 1);
  /// Take the data blocks and the cross blocks of the two nodes. Null stands for zeros.
  void SetCoefficientsData(const double* first, const double* second, int layer, int set = 0);
  void SetCoefficientsDataPos(const double* first, const double* second, int layer, int set = 0);

  /// Returns the error at a position: a sum of squared distances, which rounding can leave slightly below 0.
  double Evaluate(const double* position) const;
  /// Writes the position of least error and, unless `values` is null, three values for each layer. A layer
  /// whose values cannot be told gets `QORdoubleMax` as its first. Returns E_FAIL, and writes nothing, when
  /// no single position is best, as on a plane or along a straight crease.
  HRESULT Solve(double* position, double* values) const;

 private:
  struct Layer {
    int size = 0;
    double data[MaxLayerSize * (MaxLayerSize + 3) / 2] = {};
    double cross[MaxLayerSize * MaxDimension] = {};
  };

  QORPolyQMSolver(int dimension, int nbLayers) : _dimension(dimension), _layers(nbLayers) {}
  void PlaceLayer(const Layer& layer, const double* position, double* values) const;

  int _dimension;
  double _position[MaxDimension * (MaxDimension + 3) / 2 + 1] = {};
  std::vector<Layer> _layers;
};
