/*
 * Gathers the triangles of all operands in one set of arrays for the arrangement and remembers
 * where they came from. The copying methods append mesh after mesh, then TakeTriangles welds the
 * points, drops triangles without area and hands the arrays over. The positions of the dropped
 * ones stay in _flat, by which ListCopiedTriangles and RememberApart translate between the
 * numbering before and after. So copying comes first, then TakeTriangles, then these two.
 */
#include "PolyBoolean3DOperands.h"

#include <atomic>
#include <climits>
#include <cstdint>
#include <cstdlib>

#include "PolyExceptionHR.h"
#include "PolyIndexLoops.h"
#include "PolyStageTimer.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshArrangement.h"
#include "QORPolyMeshImpl.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"

namespace Poly::Boolean3D {

using MeshArrangement::MeshAccess;

namespace {

/// Adds so many elements at the end of an array and returns the first of them.
template <class T>
T* Append(std::vector<T>& array, std::size_t count, const T& value = T()) {
  // The returned pointer holds until the array grows again.
  const std::size_t size = array.size();
  array.resize(size + count, value);
  return array.data() + size;
}

/// Removes the elements at these positions, which ascend and may reach beyond the array.
template <class T>
void EraseAt(std::vector<T>& array, const std::vector<int>& gone) {
  auto next = gone.begin();
  std::size_t count = 0;
  // Moves what stays towards the front in its old order: a, b, c, d without positions 1 and 3
  // becomes a, c.
  for (std::size_t i = 0; i < array.size(); ++i)
    if (next != gone.end() && *next == static_cast<int>(i))
      ++next;
    else
      array[count++] = array[i];
  array.resize(count);
}

/// Returns true if the matrix mirrors. The test is exact, since the determinant of a tiny or a huge scaling
/// is no double.
bool IsReflection(const QORMath3x3Matrix& matrix) {
  // The columns are the images of the three axes, and the orientation of the corner they form
  // tells whether the matrix mirrors.
  const QORMathPoint origin;
  return QORPolyExactArithmetic(QORPolyExactArithmetic::Floating)
             .Orientation3D(origin, origin + matrix.GetColumn(1), origin + matrix.GetColumn(2),
                            origin + matrix.GetColumn(3)) < 0;
}

}  // namespace

void Operands::CopyMeshes(const QORIPolyMesh& first, const QORMathTransformation* firstPosition,
                          const QORIPolyMesh& second, const QORMathTransformation* secondPosition) {
  // Widened before adding, as the sum of two counts may exceed an int.
  const std::size_t nbPoints = static_cast<std::size_t>(first.GetNbVertices()) + second.GetNbVertices();
  const std::size_t nbTriangles = static_cast<std::size_t>(first.GetNbTriangles()) + second.GetNbTriangles();
  ReserveLarge(_triangles.points, nbPoints, _mode);
  ReserveLarge(_triangles.corners, nbTriangles, _mode);
  ReserveLarge(_triangles.multiplicities, nbTriangles, _mode);
  CopyMesh(first, firstPosition, {1, 0});
  CopyMesh(second, secondPosition, {0, 1});
  _positions = {firstPosition, secondPosition};
  _areSolids = true;
}

void Operands::CopySolid(const QORIPolyMesh& mesh, const QORMathTransformation* position, int number) {
  // The first count says how many solids enclose a place, the second adds up their numbers, as the
  // rule for the union of many expects.
  CopyMesh(mesh, position, {1, number});
  _areSolids = true;
}

void Operands::CopyMesh(const QORIPolyMesh& mesh, const QORMathTransformation* position,
                        WindingPair multiplicity) {
  const StageTimer timer("QORPolyMeshArrangement::CopyMesh", _timing);
  // Asked before anything is appended. The numbers kept at the end go by position from 0 on, so
  // they fit only the mesh that is copied first.
  const bool isInPlace = &mesh == &_working && _triangles.corners.empty();
  std::vector<int> numbers =
      Gather<int>(mesh.GetNbTriangleSlots(), _mode, [&](int i, std::vector<int>& found) {
        if (const int triangle = mesh.GetTriangleInSlot(i + 1)) found.push_back(triangle);
      });
  // Has to precede the appending of corners, because it takes the present size as the place of the
  // first triangle of this mesh.
  NoteOrigins(mesh, position, numbers);
  Append(_triangles.multiplicities, numbers.size(), multiplicity);
  std::array<int, 3>* const corners = Append(_triangles.corners, numbers.size());

  const int nbVertices = mesh.GetMaxVertexIndex();
  // Holds -1 for a vertex without triangles, 0 once a triangle uses it, and finally the index of
  // its point.
  std::vector<int> places =
      LargeArray(nbVertices + std::size_t{1}, _mode, -1);  // of a vertex among the points
  ForEachIndex(numbers.size(), _mode, [&](int t) {
    ThrowIfFailed(mesh.GetTriangle(numbers[t], corners[t].data()));
    for (int vertex : corners[t]) {
      // Checked before the number is used as an index into places.
      if (vertex < 1 || vertex > nbVertices) ThrowExceptionHR(E_INVALIDARG);
      std::atomic_ref(places[vertex]).store(0, std::memory_order_relaxed);
    }
  });

  // Vertices that no triangle uses get no point. Place 0 stays -1, since vertex numbers below 1
  // are refused above.
  std::vector<int> vertices = Select(places.size(), _mode, [&](int vertex) { return places[vertex] == 0; });
  const int firstPoint = static_cast<int>(_triangles.points.size());
  QORMathPoint* const points = Append(_triangles.points, vertices.size());
  ForEachIndex(vertices.size(), _mode, [&](int i) {
    ThrowIfFailed(mesh.GetVertexPosition(vertices[i], points[i]));
    if (position) points[i] = *position * points[i];
    // Tested after placing, since the transformation can overflow even for finite coordinates.
    if (!points[i].IsFinite()) ThrowExceptionHR(E_INVALIDARG);
    places[vertices[i]] = firstPoint + i;
  });

  const bool isMirrored = position && IsReflection(position->GetMatrix());
  ForEachIndex(numbers.size(), _mode, [&](int t) {
    // Until here the corners hold vertex numbers of the mesh. After a first mesh with 8 points,
    // the first used vertex of the second one becomes 8.
    for (int& corner : corners[t]) corner = places[corner];
    // Mirroring turns a triangle over, and swapping two corners turns it back, so that the solid
    // does not end up inside out.
    if (isMirrored) std::swap(corners[t][1], corners[t][2]);
  });
  if (isInPlace) _triangleNumbers = std::move(numbers), _vertexNumbers = std::move(vertices);
}

void Operands::NoteOrigins(const QORIPolyMesh& mesh, const QORMathTransformation* position,
                           const std::vector<int>& numbers) {
  const int origin = _nbMeshes++ == 0 ? MeshAccess::FirstMesh : MeshAccess::SecondMesh;
  char* const origins =
      Append(_triangles.origins, numbers.size(), static_cast<char>(origin | MeshAccess::Unproven));
  const auto* const own = dynamic_cast<const QORPolyMeshImpl*>(&mesh);
  // Rounding moves the corners of what is placed, and all from the second mesh on count as one mesh.
  if (!own || position || _nbMeshes > 2) return;
  // Without gaps the triangle at position i has the number i + 1, and the list of numbers can stay
  // empty.
  const bool hasGaps = own->GetNbTriangles() != own->GetMaxTriangleIndex();
  _sources.push_back({own, _triangles.Size(), hasGaps ? numbers : std::vector<int>()});
  const QORPolyApartTriangles& apart = own->GetApartTriangles();
  ForEachIndex(numbers.size(), _mode, [&](int t) {
    // Without the Unproven bit, RemoveDegenerateTriangles skips its test for this triangle.
    if (apart.Holds(numbers[t])) origins[t] = static_cast<char>(origin);
  });
}

void Operands::CopyWorkingMesh() {
  const auto layer = QORPolyMeshTriangleMultiplicityLayer::Find(_working);
  if (!layer) ThrowExceptionHR(E_FAIL);
  // The multiplicities are placeholders until the loop below reads them from the layer. Nothing
  // may have been copied before, or _triangleNumbers would not be filled.
  CopyMesh(_working, nullptr, {});
  ForEachIndex(_triangleNumbers.size(), _mode, [&](int t) {
    WindingPair& multiplicity = _triangles.multiplicities[t];
    ThrowIfFailed(layer->Get(_triangleNumbers[t], multiplicity.first, multiplicity.second));
  });
  // No winding number can exceed this sum.
  std::int64_t sum = 0;
  // Summed in 64 bits, where even the absolute value of the smallest int fits.
  for (const WindingPair& multiplicity : _triangles.multiplicities)
    sum += std::abs(std::int64_t{multiplicity.first}) + std::abs(std::int64_t{multiplicity.second});
  if (sum > INT_MAX) ThrowExceptionHR(E_INVALIDARG);
}

MeshArrangement::MeshAccess Operands::TakeTriangles() {
  const StageTimer timer("QORPolyMeshArrangement::Initialize", _timing);
  WeldCorners();
  RemoveDegenerateTriangles();
  // The arrays are given away here. What runs later relies on _flat, _sources and the kept numbers
  // instead.
  return std::move(_triangles);
}

std::vector<int> Operands::ListCopiedTriangles(int nbHandedOver) const {
  std::vector<int> copied(nbHandedOver);
  auto nextFlat = _flat.begin();
  for (int i = 0, place = 0; i < nbHandedOver; ++i, ++place) {
    // Skips a run of dropped triangles at once. With _flat = {1, 2} and three handed over, the
    // places are 0, 3 and 4.
    for (; nextFlat != _flat.end() && *nextFlat == place; ++nextFlat) ++place;
    copied[i] = place;
  }
  return copied;
}

void Operands::RememberApart(const QORPolyMeshArrangement& arrangement) const {
  // The meshes must still be as they were copied, because their present triangle count bounds the
  // loop. So this has to run before a result is written into one of them.
  for (const Source& source : _sources) {
    const auto remember = [&](std::size_t begin, std::size_t end, unsigned) {
      QORPolyApartTriangles::Adder apart(source.mesh->GetApartTriangles(),
                                         source.mesh->GetMaxTriangleIndex());
      // Each range finds its own start in _flat, so ranges can run in parallel.
      auto nextFlat = std::ranges::lower_bound(_flat, source.firstTriangle + static_cast<int>(begin));
      for (std::size_t i = begin; i < end; ++i) {
        const int copied = source.firstTriangle + static_cast<int>(i);
        // The distance from the start of _flat is the number of triangles dropped before this one.
        // With _flat = {1, 2}, the copied triangle 4 is number 2 in the arrangement.
        if (nextFlat != _flat.end() && *nextFlat == copied)
          ++nextFlat;
        else if (!arrangement.IsTouchedByOwnMesh(copied - static_cast<int>(nextFlat - _flat.begin())))
          apart.Add(source.numbers.empty() ? static_cast<int>(i) + 1 : source.numbers[i]);
      }
    };
    ForEachRange(source.mesh->GetNbTriangles(), IndexGrain, remember, _mode);
  }
}

void Operands::WeldCorners() {
  const std::vector<int> welded = WeldPoints(_triangles.points, _mode);
  if (welded.size() == _triangles.points.size()) return;
  // Vertex numbers go by point, so they have to follow when points are merged.
  FollowWelding(welded, _vertexNumbers);
  ForEachIndex(_triangles.Size(), _mode, [&](int t) {
    for (int& corner : _triangles.corners[t]) corner = welded[corner];
  });
}

void Operands::RemoveDegenerateTriangles() {
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  constexpr std::size_t Grain = 1024;  // mostly there is nothing to compute
  _flat = Select(_triangles.Size(), Grain, _mode, [&](int t) {
    // What an earlier arrangement has proven to be apart has an area.
    return (_triangles.origins[t] & MeshAccess::Unproven) &&
           arithmetic.AreColinear(_triangles.Corner(t, 0), _triangles.Corner(t, 1), _triangles.Corner(t, 2));
  });
  if (_flat.empty()) return;
  // These arrays all go by triangle and must lose the same positions to stay in step. EraseAt also
  // copes with those that are shorter or empty.
  EraseAt(_triangles.corners, _flat);
  EraseAt(_triangles.multiplicities, _flat);
  EraseAt(_triangles.origins, _flat);
  EraseAt(_triangles.faces, _flat);
  EraseAt(_triangleNumbers, _flat);
}

}  // namespace Poly::Boolean3D
