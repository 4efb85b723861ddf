/*
 * Collects triangles and line strips piece by piece in one decorated mesh, merging points that are
 * equal or within a tolerance, and converts that mesh into a body on request. Init has to come
 * first, since it creates the state that the other calls work on. Meshes and curves are first
 * turned into float arrays and then take the same path as raw ones. Building works on a copy, so
 * more pieces can follow and another body can be built.
 */
#include "QORPolyBodyFromTrianglesLinesBuilder.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "PolyDecoMeshEdits.h"
#include "PolyIdenticalVertices.h"
#include "PolyMeshArrays.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORPolyBarsSpatialPartitionOper.h"
#include "QORPolyBodyBuilderCommun.h"
#include "QORPolyBodyFromDecoMeshBarsBuilder.h"

using namespace Poly::Builders;

namespace {

/// Triangles over vertices that count from 0, in single precision.
struct Piece {
  const float *positions, *normals, *uvs;  ///< the last two may be null
  int nbVertices;
  std::span<const unsigned> corners;
};

QORMathPoint PointAt(const float* coordinates, std::size_t i) {
  return {coordinates[3 * i], coordinates[3 * i + 1], coordinates[3 * i + 2]};
}

/// What a layer of a mesh holds, as a caller's array: empty when there is no layer.
template <int NbNumbers, class Layer>
std::vector<float> ToFloats(const QORIPolyMesh& mesh, const zul::SharedPtr<Layer>& layer, auto value) {
  // Vertex numbers start at 1 and may have gaps, which stay zero. The normal of vertex 5, for
  // example, takes the floats 12 to 14.
  std::vector<float> floats(layer ? NbNumbers * std::size_t(mesh.GetMaxVertexIndex()) : 0);
  if (layer)
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh))
      if (SUCCEEDED(layer->Get(vertex, value)))
        for (int i = 0; i < NbNumbers; ++i)
          floats[NbNumbers * std::size_t(vertex - 1) + i] = static_cast<float>(value[i]);
  return floats;
}

}  // namespace

class QORPolyBodyFromTrianglesLinesBuilder::Impl {
 public:
  /// With the tolerance 0, positions have to be equal.
  Impl(double tolerance, const QORMathBox& box) : _tolerance(tolerance) {
    _decorated.Init();
    if (tolerance > 0) MakeGrid(box);
  }

  HRESULT AddTriangles(const Piece& piece, int face) {
    // Corners count from 0, so with 4 vertices the largest one allowed is 3.
    const auto isInRange = [&](std::size_t first) {
      return std::ranges::max(piece.corners.subspan(first, 3)) < static_cast<unsigned>(piece.nbVertices);
    };
    // All points in use are checked before anything is added, so a refused piece leaves the mesh
    // as it was. Triangles with a corner out of range are passed over here, because their points
    // cannot be read.
    for (std::size_t first = 0; first < piece.corners.size(); first += 3)
      for (std::size_t i = first; i < first + 3 && isInRange(first); ++i)
        if (!PointAt(piece.positions, piece.corners[i]).IsFinite()) return E_INVALIDARG;

    HRESULT result = S_OK;
    // By given index, with 0 for a point not looked up yet. Points that no valid triangle uses
    // never become vertices.
    std::vector<int> vertexOf(piece.nbVertices);
    for (std::size_t first = 0; first < piece.corners.size(); first += 3) {
      if (!isInRange(first)) {
        // The triangle is skipped but the others are still added; S_FALSE tells the caller of this
        // piece, and Build does not report it again.
        result = S_FALSE;
        continue;
      }
      int corners[3], triangle;
      for (int i = 0; i < 3; ++i) {
        const std::size_t given = piece.corners[first + i];
        if (!vertexOf[given]) vertexOf[given] = FindOrAddVertex(PointAt(piece.positions, given));
        corners[i] = vertexOf[given];
        // Stored by vertex and face, so faces that meet at a merged vertex can each have their own
        // normal there.
        if (piece.normals)
          _decorated.SetVertexNormal(corners[i], PointAt(piece.normals, given).ToVector(), face);
        if (piece.uvs)
          _decorated.SetVertexUV(corners[i], {piece.uvs[2 * given], piece.uvs[2 * given + 1]}, face);
      }
      // A triangle that the mesh refuses does not change the result of this call. It is remembered
      // for Build, which then returns S_FALSE.
      _hasCollapsed |= FAILED(_decorated.AddTriangle(corners[0], corners[1], corners[2], triangle, face));
    }
    return result;
  }

  HRESULT AddLine(const float* points, int nbPoints, int support) {
    for (int i = 0; i < nbPoints; ++i)
      if (!PointAt(points, i).IsFinite()) return E_INVALIDARG;
    for (int i = 0, previous = 0, bar; i < nbPoints; ++i) {
      const int vertex = FindOrAddVertex(PointAt(points, i));
      // No bar leads to the first point, where the previous vertex is still 0, nor between points
      // merged into one. A strip whose points become the vertices 1, 1, 2 gives the single bar
      // from 1 to 2.
      if (previous && previous != vertex) _decorated.AddBar(previous, vertex, bar, support);
      previous = vertex;
    }
    return S_OK;
  }

  HRESULT Build(zul::SharedPtr<QORPolyBody>& body, bool edges, QORMapOfPtrToInt* origins) const {
    QORPolyDecoMeshBars decorated;  // a copy, as a face may go on with the next piece
    decorated.InitAsCopyOf(_decorated);
    const QORIPolyMesh& mesh = *decorated.GetPolyMesh();
    // Counted before the removal, so that the comparison below shows whether triangles were lost.
    const int nbTriangles = mesh.GetNbTriangles();
    HRESULT result = Poly::RemoveDegenerateTriangles(decorated, Poly::GetIdentityMap(mesh));
    if (FAILED(result)) return result;
    const bool isComplete = !_hasCollapsed && mesh.GetNbTriangles() == nbTriangles;
    // Without edges the converter does not turn bars into edges, so the borders are not needed,
    // and added lines do not appear in the body either.
    if (edges) QORPolyBodyBuilderCommun(&decorated).FillPolyBarsFromFaceBorders();
    result = QORPolyBodyFromDecoMeshBarsBuilder::Convert(decorated, body, edges, edges, origins);
    // S_FALSE still comes with a body, but one that lacks some of the triangles.
    return FAILED(result) ? result : isComplete ? S_OK : S_FALSE;
  }

 private:
  int FindOrAddVertex(const QORMathPoint& position) {
    int vertex = 0;
    if (!_grid) {
      const auto key = PolyIdenticalVertices::KeyOf(position.ToVector());
      if (_points.Locate(key, vertex)) return vertex;
      _decorated.AddVertex(position, vertex);
      _points.Insert(key, vertex);
      return vertex;
    }
    // The vertex stays 0 if none is near enough. Points are compared with vertices already there,
    // which do not move, so the order matters: with tolerance 1, points at 0, 0.9 and 1.8 on a
    // line give vertices at 0 and 1.8, while starting with 0.9 gives just one.
    _grid->GetClosestVertexToPosition(position, _tolerance, vertex);
    if (vertex) return vertex;
    _decorated.AddVertex(position, vertex);
    // The vertex is already in the mesh at this point, so the new grid, made over the box of all
    // vertices, takes it in with the others.
    if (FAILED(_grid->AddVertex(vertex))) MakeGrid(Poly::GetBoxOfVertices(*_decorated.GetPolyMesh()));
    return vertex;
  }

  /// With room to spare, so that points beyond the box seldom call for another one.
  void MakeGrid(QORMathBox box) {
    const QORIPolyMesh* const mesh = _decorated.GetPolyMesh();
    // A box with diagonal 10 and tolerance 0.1 is inflated by 5.1. The tolerance gives room even
    // to a box that is a single point.
    box.Inflate(_tolerance + box.GetDiagonal().Norm() / 2);
    _grid.emplace(box, 8 * _tolerance);
    _grid->Set(mesh, _decorated.GetPolyBars());
    // The new grid replaces the old one and starts empty, so vertices found so far must be entered
    // again or later points would not merge with them.
    for (const int vertex : QORIPolySurfaceVertexIterator(mesh)) _grid->AddVertex(vertex);
  }

  QORPolyDecoMeshBars _decorated;
  double _tolerance;
  std::optional<QORPolyBarsSpatialPartitionOper> _grid;  ///< with a tolerance
  Poly::Map<PolyIdenticalVertices::Key, int, PolyIdenticalVertices::Comparator> _points;  ///< without one
  bool _hasCollapsed = false;  ///< some triangle was left out
};

QORPolyBodyFromTrianglesLinesBuilder::QORPolyBodyFromTrianglesLinesBuilder() = default;
// Defined here, where Impl is a complete type, as deleting it through the smart pointer requires.
QORPolyBodyFromTrianglesLinesBuilder::~QORPolyBodyFromTrianglesLinesBuilder() = default;

// With tolerance 0 no grid is made, so the box is not used.
HRESULT QORPolyBodyFromTrianglesLinesBuilder::Init(int) { return Init(0.0f, {}); }

HRESULT QORPolyBodyFromTrianglesLinesBuilder::Init(float tolerance, const QORMathBox& box) {
  // Written as a negation so that NaN is refused too. A refused call keeps what was collected
  // before, while a successful one discards it.
  if (!(tolerance >= 0) || std::isinf(tolerance)) return E_INVALIDARG;
  // Cells over a box that is out of all proportion would be too wide; the grid then grows with the points.
  const bool isOfUse = box.GetDiagonal().Norm() < tolerance * QORPolyBarsSpatialPartitionOper::MostCells;
  _impl = std::make_unique<Impl>(tolerance, isOfUse ? box : QORMathBox());
  return S_OK;
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::ConcatenateMesh(const float* vertices, int nbVertices,
                                                              const unsigned* triangles, int nbTriangles,
                                                              const float* normals, const float* uvs,
                                                              int face) {
  if (!_impl) return E_FAIL;
  // A null array is accepted if its count is 0. Faces start at 1 because the converter takes 0 to
  // mean that a triangle has no face.
  if (nbVertices < 0 || nbTriangles < 0 || face < 1 || (nbVertices && !vertices) ||
      (nbTriangles && !triangles))
    return E_INVALIDARG;
  // The count is widened before multiplying, as three times a large int could overflow.
  return _impl->AddTriangles({vertices, normals, uvs, nbVertices, {triangles, 3 * std::size_t(nbTriangles)}},
                             face);
}

// Coordinates pass through float, so positions in double precision are rounded before they are
// compared and merged.
HRESULT QORPolyBodyFromTrianglesLinesBuilder::ConcatenateMesh(const QORIPolyMesh& mesh, int face) {
  const std::vector<float> positions = ToFloats<3>(mesh, mesh.GetVertexPositionConstLayer(), QORMathPoint());
  const std::vector<float> normals = ToFloats<3>(mesh, mesh.GetVertexNormalLayer(), QORMathVector());
  const std::vector<float> uvs = ToFloats<2>(mesh, mesh.GetVertexUVLayer(), QORMathPoint2D());
  std::vector<unsigned> triangles;
  // A first corner of 0 marks an entry without a triangle, which is skipped. The others are
  // shifted from counting from 1 to counting from 0.
  for (const auto& corners : Poly::ReadCorners(mesh))
    for (int i = 0; i < 3 && corners[0]; ++i) triangles.push_back(corners[i] - 1);
  // The highest index is passed and not the number of vertices, since the arrays keep a place for
  // unused indices.
  return ConcatenateMesh(positions.data(), mesh.GetMaxVertexIndex(), triangles.data(),
                         static_cast<int>(triangles.size() / 3), normals.empty() ? nullptr : normals.data(),
                         uvs.empty() ? nullptr : uvs.data(), face);
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::ConcatenateLineStrip(const float* points, int nbPoints,
                                                                   int support) {
  if (!_impl) return E_FAIL;
  return nbPoints < 0 || (nbPoints && !points) ? E_INVALIDARG : _impl->AddLine(points, nbPoints, support);
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::ConcatenateCurve(const QORIPolyCurve& curve, int support) {
  std::vector<float> points;
  for (const QORMathPoint& point : Poly::ReadPoints(curve))
    for (int axis = 0; axis < 3; ++axis) points.push_back(static_cast<float>(point[axis]));
  return ConcatenateLineStrip(points.data(), static_cast<int>(points.size() / 3), support);
}

HRESULT QORPolyBodyFromTrianglesLinesBuilder::BuildPolyBody(zul::SharedPtr<QORPolyBody>& body, bool edges,
                                                            QORMapOfPtrToInt* origins) const {
  // Emptied first, so that a failure before the conversion does not leave the caller with an old
  // body.
  body.Reset();
  return _impl ? _impl->Build(body, edges, origins) : E_FAIL;
}
