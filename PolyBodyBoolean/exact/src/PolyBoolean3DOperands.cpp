/*
 * Collects the triangles of several meshes in one set of parallel arrays and prepares them for the
 * Boolean operation. Read appends corners, points and their original numbers, and the two Add
 * methods supply one multiplicity for each triangle. Finish comes after the last mesh: it welds
 * points across all meshes and removes flat triangles, keeping the arrays in step.
 */
#include "PolyBoolean3DOperands.h"

#include <atomic>

#include "PolyExceptionHR.h"
#include "PolyForEachRange.h"
#include "PolyWeldPoints.h"
#include "QORIPolyMesh.h"
#include "QORMathTransformation.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyMeshTriangleMultiplicityLayer.h"

namespace Poly::Boolean3D {

namespace {

void Check(HRESULT code) {
  if (FAILED(code)) ThrowExceptionHR(code);
}

}  // namespace

// Original numbers are kept for the working mesh, recognised by its address; elements of other
// meshes get 0.
void Operands::Read(const QORIPolyMesh& mesh, const QORMathTransformation* position) {
  constexpr std::size_t Grain = 8192;
  const bool isWorking = &mesh == &working;
  // A reflection reverses the orientation of triangles, so two corners are swapped below to make
  // up for it.
  const bool isTurned = position && position->IsReflection();
  const std::size_t firstTriangle = triangles.corners.size(), firstPoint = triangles.points.size();
  const std::size_t nbSlots = mesh.GetNbTriangleSlots(), nbVertices = mesh.GetMaxVertexIndex();

  // Every slot gets its own place, even an empty one, so threads can write without agreeing on
  // positions. The gaps are closed at the end.
  triangles.corners.resize(firstTriangle + nbSlots);
  triangleNumbers.resize(firstTriangle + nbSlots);
  // Chars rather than bools, since atomic_ref needs a separate object for each flag. Vertices
  // count from 1, hence the extra entry.
  std::vector<char> isUsed(nbVertices + 1);
  ForEachRange(
      nbSlots, Grain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t slot = begin; slot < end; ++slot) {
          const int triangle = mesh.GetTriangleInSlot(static_cast<int>(slot) + 1);
          auto& corners = triangles.corners[firstTriangle + slot];
          corners = {0, 0, 0};
          triangleNumbers[firstTriangle + slot] = isWorking ? triangle : 0;
          if (triangle == 0) continue;
          Check(mesh.GetTriangle(triangle, corners[0], corners[1], corners[2]));
          for (int corner : corners) {
            // The range is checked before the corner serves as an index into isUsed.
            if (corner < 1 || static_cast<std::size_t>(corner) > nbVertices) ThrowExceptionHR(E_INVALIDARG);
            // Threads may mark the same vertex at once; relaxed order is enough because all of
            // them store the same 1 and the flags are read after the loop.
            std::atomic_ref(isUsed[corner]).store(1, std::memory_order_relaxed);
          }
          if (isTurned) std::swap(corners[1], corners[2]);
        }
      },
      _mode);

  // Maps mesh vertices to points, skipping unused ones. With firstPoint 10 and vertices 1 and 3
  // used, they go to 10 and 11; the entry of vertex 2 is never read.
  std::vector<int> places(nbVertices + 1), vertices;
  vertices.reserve(nbVertices);
  for (std::size_t vertex = 1; vertex <= nbVertices; ++vertex) {
    places[vertex] = static_cast<int>(firstPoint + vertices.size());
    if (isUsed[vertex]) vertices.push_back(static_cast<int>(vertex));
  }
  triangles.points.resize(firstPoint + vertices.size());
  vertexNumbers.resize(firstPoint + vertices.size());
  ForEachRange(
      vertices.size(), Grain,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t i = begin; i < end; ++i) {
          QORMathPoint& point = triangles.points[firstPoint + i];
          Check(mesh.GetVertexPosition(vertices[i], point));
          if (position) point = *position * point;
          // Tested after the transformation, which can itself overflow.
          if (!point.IsFinite()) ThrowExceptionHR(E_INVALIDARG);
          vertexNumbers[firstPoint + i] = isWorking ? vertices[i] : 0;
        }
      },
      _mode);

  // Closes the gaps in place; count never passes t, so no unread triangle is overwritten.
  std::size_t count = firstTriangle;
  for (std::size_t t = firstTriangle; t < triangles.corners.size(); ++t) {
    const auto [a, b, c] = triangles.corners[t];
    if (a == 0) continue;  // a triangle that was removed
    triangles.corners[count] = {places[a], places[b], places[c]};
    triangleNumbers[count++] = triangleNumbers[t];
  }
  triangles.corners.resize(count);
  triangleNumbers.resize(count);
}

void Operands::Add(const QORIPolyMesh& mesh, const QORMathTransformation* position,
                   WindingPair multiplicity) {
  Read(mesh, position);
  // Resizing fills just the new entries, so triangles added earlier keep their multiplicities.
  triangles.multiplicities.resize(triangles.corners.size(), multiplicity);
}

// The working mesh has to be added first: the loop runs over all triangleNumbers and appends a
// multiplicity for each, so earlier triangles would be counted again.
void Operands::AddWorkingMesh() {
  const auto layer = QORPolyMeshTriangleMultiplicityLayer::Find(working);
  if (!layer) ThrowExceptionHR(E_FAIL);
  Read(working, nullptr);
  for (int triangle : triangleNumbers) {
    WindingPair multiplicity;
    if (const HRESULT code = layer->Get(triangle, multiplicity.first, multiplicity.second); FAILED(code))
      ThrowExceptionHR(code);
    triangles.multiplicities.push_back(multiplicity);
  }
}

void Operands::Finish() {
  // Keeps the vertex number of the first point in each welded group, which again needs welded
  // numbers in order of first appearance.
  const std::vector<int> welded = WeldPoints(triangles.points, _mode);
  int nbPoints = 0;
  for (std::size_t i = 0; i < welded.size(); ++i)
    if (welded[i] == nbPoints) vertexNumbers[nbPoints++] = vertexNumbers[i];
  vertexNumbers.resize(nbPoints);

  std::vector<char> isFlat(triangles.corners.size());
  const QORPolyExactArithmetic arithmetic(QORPolyExactArithmetic::Floating);
  ForEachRange(
      isFlat.size(), 8192,
      [&](std::size_t begin, std::size_t end, unsigned) {
        for (std::size_t t = begin; t < end; ++t) {
          // Corners are renumbered before the test, so triangles that collapsed in welding are
          // found flat too.
          for (int& corner : triangles.corners[t]) corner = welded[corner];
          const auto [a, b, c] = triangles.corners[t];
          isFlat[t] =
              arithmetic.AreColinear(triangles.points[a], triangles.points[b], triangles.points[c]) != 0;
        }
      },
      _mode);
  // Moves the remaining triangles forward in their old order, all three arrays together, so that
  // one index still describes one triangle.
  std::size_t count = 0;
  for (std::size_t t = 0; t < isFlat.size(); ++t) {
    if (isFlat[t]) continue;
    if (count != t) {
      triangles.corners[count] = triangles.corners[t];
      triangles.multiplicities[count] = triangles.multiplicities[t];
      triangleNumbers[count] = triangleNumbers[t];
    }
    ++count;
  }
  triangles.corners.resize(count);
  triangles.multiplicities.resize(count);
  triangleNumbers.resize(count);
}

}  // namespace Poly::Boolean3D
