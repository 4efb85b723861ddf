/*
 * Minimizes a quadratic error over a position and then, with that position fixed, over the values
 * of each layer. Coefficients are stored as a lower triangle by rows, followed by the linear
 * terms; the position's own set ends with a constant. Layer sizes must be set before the layer's
 * coefficients, since they determine how many numbers are read and where the linear terms start.
 * Solve passes both stages to SolveSymmetric and leaves the stored coefficients unchanged.
 */
#include "QORPolyQMSolver.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "QORAssert.h"
#include "QORMathConstants.h"

namespace {

constexpr int Most = QORPolyQMSolver::MaxDimension;

/// A pivot that is smaller than this share of the first one counts as 0. Planes that differ by less than its
/// root, in radians, are then one plane: where they meet is mostly rounding.
constexpr double LeastPivot = 1e-10;

// Also the index of the first entry of row n: row 3 starts at 6.
constexpr int TriangleSize(int n) { return n * (n + 1) / 2; }

// Either input may be null and then counts as zeros.
void Add(const double* first, const double* second, int count, double* sum) {
  for (int i = 0; i < count; ++i) sum[i] = (first ? first[i] : 0.0) + (second ? second[i] : 0.0);
}

/// Solves Mx + r = 0 for a positive semi-definite M, given by its lower triangle. Elimination always takes
/// the largest diagonal entry next, so the last pivot tells whether M is singular; then nothing is written.
bool SolveSymmetric(int n, const double* lower, const double* r, double* x) {
  double m[Most][Most], right[Most];
  for (int i = 0; i < n; ++i) {
    for (int j = 0; j <= i; ++j) m[i][j] = m[j][i] = *lower++;
    right[i] = -r[i];
  }
  int order[Most];
  std::iota(order, order + n, 0);
  for (int step = 0; step < n; ++step) {
    // Only the indices are swapped; the rows and columns stay in place, so the solution needs no
    // reordering.
    for (int k = step + 1; k < n; ++k)
      if (m[order[k]][order[k]] > m[order[step]][order[step]]) std::swap(order[k], order[step]);
    const int p = order[step];
    // The negated test also stops at a zero matrix, a negative pivot and NaN. With a first pivot
    // of 4, anything up to 4e-10 fails.
    if (!(m[p][p] > LeastPivot * m[order[0]][order[0]])) return false;
    for (int k = step + 1; k < n; ++k) {
      const int row = order[k];
      const double factor = m[row][p] / m[p][p];
      // Column p is not cleared, since neither the later steps nor the back substitution read it
      // again.
      for (int l = step + 1; l < n; ++l) m[row][order[l]] -= factor * m[p][order[l]];
      right[row] -= factor * right[p];
    }
  }
  for (int step = n - 1; step >= 0; --step) {
    const int p = order[step];
    for (int k = step + 1; k < n; ++k) right[p] -= m[p][order[k]] * right[order[k]];
    right[p] /= m[p][p];
    if (!std::isfinite(right[p])) return false;
  }
  std::copy_n(right, n, x);
  return true;
}

}  // namespace

std::unique_ptr<QORPolyQMSolver> QORPolyQMSolver::New(int dimension, int nbLayers) {
  if (dimension < 3 || dimension > MaxDimension || nbLayers < 0) return nullptr;
  return std::unique_ptr<QORPolyQMSolver>(new QORPolyQMSolver(dimension, nbLayers));
}

void QORPolyQMSolver::SetCoefficients(const double* first, const double* second) {
  Add(first, second, TriangleSize(_dimension) + _dimension + 1, _position);
}

void QORPolyQMSolver::SetLayerSize(int size, int layer, int /*nbSets*/) {
  QOR_ASSERT(size >= 0 && size <= MaxLayerSize);
  // The clamp keeps later copies within the layer's fixed arrays even if the assertion does not
  // stop the program.
  _layers.at(layer).size = std::clamp(size, 0, MaxLayerSize);
}

void QORPolyQMSolver::SetCoefficientsData(const double* first, const double* second, int layer, int /*set*/) {
  Layer& own = _layers.at(layer);
  Add(first, second, TriangleSize(own.size) + own.size, own.data);
}

void QORPolyQMSolver::SetCoefficientsDataPos(const double* first, const double* second, int layer,
                                             int /*set*/) {
  Layer& own = _layers.at(layer);
  Add(first, second, own.size * _dimension, own.cross);
}

// Gives x'Mx + 2b'x + c. Each entry off the diagonal is stored once but stands for two, hence the
// doubling. With c = 5, a first diagonal entry 2, b[0] = -3 and x = (1, 0, 0), the result is 5 + 1
// * (2 - 6) = 1.
double QORPolyQMSolver::Evaluate(const double* position) const {
  const double* a = _position;
  const double* const b = _position + TriangleSize(_dimension);
  double error = b[_dimension];
  for (int i = 0; i < _dimension; ++i) {
    double twice = b[i];
    for (int j = 0; j < i; ++j) twice += *a++ * position[j];
    error += position[i] * (*a++ * position[i] + 2 * twice);
  }
  return error;
}

HRESULT QORPolyQMSolver::Solve(double* position, double* values) const {
  if (!SolveSymmetric(_dimension, _position, _position + TriangleSize(_dimension), position)) return E_FAIL;
  // Null values skip the layers. Each layer takes MaxLayerSize places, whatever its own size.
  for (std::size_t layer = 0; values && layer < _layers.size(); ++layer)
    PlaceLayer(_layers[layer], position, values + MaxLayerSize * layer);
  return S_OK;
}

// Fixing the position turns the cross terms into linear ones, which join the layer's own. Unused
// places become 0; a layer that is empty or singular is marked by QORdoubleMax in its first place.
void QORPolyQMSolver::PlaceLayer(const Layer& layer, const double* position, double* values) const {
  double linear[MaxLayerSize];
  for (int i = 0; i < layer.size; ++i)
    linear[i] = std::inner_product(position, position + _dimension, layer.cross + i * _dimension,
                                   layer.data[TriangleSize(layer.size) + i]);
  std::fill_n(values, MaxLayerSize, 0.0);
  if (layer.size == 0 || !SolveSymmetric(layer.size, layer.data, linear, values)) values[0] = QORdoubleMax;
}
