/*
 * Thins out the positions of a sweep by dropping those that lie on the straight way between the
 * kept ones around them. The overload taking placements and a mesh reduces the mesh to its box and
 * hands over to the box overload, which follows the eight corners; the one for layers follows the
 * surface vertices themselves. Both ways end in ChoosePositions, which returns ascending position
 * numbers beginning with 0. The caller's data stays untouched until that choice is complete.
 */
#include "QORPolyBodySweptVolumeServices.h"

#include "PolyExceptionHR.h"
#include "QORIPolyMeshTriangleIterator.h"

namespace {

/// Whether the way from a to c passes b.
bool IsWithin(const QORMathPoint& a, const QORMathPoint& b, const QORMathPoint& c, double tolerance) {
  const double ab = (b - a).Norm(), bc = (c - b).Norm(), ac = (c - a).Norm();
  if (ab < tolerance || bc < tolerance) return true;
  if (!(ab <= ac && bc <= ac)) return false;
  // The cross product's length divided by ac is the distance of b from the line. With a (0,0,0), b
  // (4,1,0) and c (10,0,0) that is 10 / 10 = 1, so a tolerance of 1 just accepts b. Multiplying
  // also copes with three equal points at tolerance 0, where a division would be 0 / 0.
  return ((b - a) ^ (c - a)).Norm() <= tolerance * ac;
}

/// The numbers of the positions that stay. `locate` gives a sample point at a position.
template <class Locate>
std::vector<std::size_t> ChoosePositions(std::size_t count, std::size_t nbSamples, double tolerance,
                                         const Locate& locate) {
  // Tests all positions since the last kept one against the longer way, not just the newest, so
  // that small deviations can't add up unnoticed.
  const auto canSkipBetween = [&](std::size_t first, std::size_t last) {
    for (std::size_t between = first + 1; between < last; ++between)
      for (std::size_t sample = 0; sample < nbSamples; ++sample)
        if (!IsWithin(locate(first, sample), locate(between, sample), locate(last, sample), tolerance))
          return false;
    return true;
  };
  const auto returnsToStart = [&] {
    for (std::size_t sample = 0; sample < nbSamples; ++sample)
      if (locate(0, sample) != locate(count - 1, sample)) return false;
    return true;
  };
  std::vector<std::size_t> kept{0};
  for (std::size_t i = 1; i + 1 < count; ++i)
    if (!canSkipBetween(kept.back(), i + 1)) kept.push_back(i);
  // The last position stays, unless nothing but the first was kept and every sample ends exactly
  // where it began; then one position is enough.
  if (count > 1 && (kept.size() > 1 || !returnsToStart())) kept.push_back(count - 1);
  return kept;
}

}  // namespace

HRESULT QORPolyBodySweptVolumeServices::FilterPositions(QORMathTransformation*& placements, unsigned& count,
                                                        double tolerance, const QORMathBox& box) {
  if (!placements || count == 0 || !(tolerance >= 0) || box.IsEmpty()) return E_INVALIDARG;
  constexpr std::size_t NbCorners = 8;
  const QORMathPoint ends[2] = {box.GetLow(), box.GetHigh()};
  const auto kept =
      ChoosePositions(count, NbCorners, tolerance, [&](std::size_t position, std::size_t corner) {
        // The bits of the corner number choose low or high for x, y and z: corner 5 takes high x,
        // low y, high z.
        return placements[position] *
               QORMathPoint(ends[corner & 1].x, ends[corner >> 1 & 1].y, ends[corner >> 2].z);
      });
  auto* const thinned = new QORMathTransformation[kept.size()];
  for (std::size_t i = 0; i < kept.size(); ++i) thinned[i] = placements[kept[i]];
  // The caller's array must come from new[], and pointers into it dangle from here on; the caller
  // now owns the new one.
  delete[] std::exchange(placements, thinned);
  count = static_cast<unsigned>(kept.size());
  return S_OK;
}

HRESULT QORPolyBodySweptVolumeServices::FilterPositions(QORMathTransformation*& placements, unsigned& count,
                                                        double tolerance, const QORIPolyMesh* mesh) {
  if (!placements || count == 0 || !(tolerance >= 0) || !mesh) return E_INVALIDARG;
  QORMathBox box;
  for (const int vertex : QORIPolySurfaceVertexIterator(*mesh)) {
    QORMathPoint position;
    if (FAILED(mesh->GetVertexPosition(vertex, position))) return E_FAIL;
    box.AddInside(position);
  }
  return box.IsEmpty() ? E_FAIL : FilterPositions(placements, count, tolerance, box);
}

HRESULT QORPolyBodySweptVolumeServices::FilterPositions(QORPolyBodySweptVolumeOper::PositionLayers& layers,
                                                        double tolerance, const QORIPolyMesh* mesh) try {
  if (layers.empty() || !(tolerance > 0) || !mesh) return E_INVALIDARG;
  std::vector<int> vertices;
  for (const int vertex : QORIPolySurfaceVertexIterator(*mesh)) vertices.push_back(vertex);
  const auto locate = [&](std::size_t position, std::size_t sample) {
    QORMathPoint point;
    Poly::ThrowIfFailed(layers[position] ? layers[position]->Get(vertices[sample], point) : E_FAIL);
    return point;
  };
  const auto kept = ChoosePositions(layers.size(), vertices.size(), tolerance, locate);
  // Copying in place works because kept ascends, so kept[i] is never less than i and no layer is
  // overwritten before it is read.
  for (std::size_t i = 0; i < kept.size(); ++i) layers[i] = layers[kept[i]];
  layers.resize(kept.size());
  return S_OK;
} catch (const Poly::ExceptionHR& exception) {
  return exception.code;
}
