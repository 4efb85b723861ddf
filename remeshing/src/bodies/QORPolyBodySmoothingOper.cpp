/*
 * Smooths the faces of a body by moving and flipping only, so the vertices keep their numbers.
 * Polylines are first fitted to those of a reference, then the free inner vertices are relaxed
 * towards the middle of their neighbours and put back on a target surface. With two guides, a
 * place is looked up on the first and taken over by the second, which works because both have the
 * same triangles. At the end the points shared by faces are averaged and the body is built anew.
 */
#include "QORPolyBodySmoothingOper.h"

#include <algorithm>
#include <cmath>

#include "PolyRemeshingFan.h"
#include "PolyRemeshingFlips.h"
#include "PolyRemeshingLooseFaces.h"
#include "PolyRemeshingSurface.h"
#include "QORIPolyMeshTriangleIterator.h"
#include "QORMathConstants.h"

using namespace Poly::Remeshing;

namespace {

using Polyline = MeshWithBoundaries::Polyline;

/// How far along a polyline each of its vertices lies, from 0 to 1; nothing for one without length.
std::vector<double> GetShares(const QORIPolyMesh& mesh, const Polyline& polyline) {
  std::vector<QORMathPoint> points;
  for (const int vertex : polyline) points.push_back(PositionOf(mesh, vertex));
  std::vector<double> shares = GetArcLengths(points);
  const double length = shares.back();
  // Written this way round, the test also catches a length that is not a number. For bars of
  // length 1 and 3 the shares are 0, 0.25 and 1.
  if (!(length > 0)) return {};
  for (double& share : shares) share /= length;
  return shares;
}

/// Smooths one face. Its vertices are found on `reference` and go to the same places of `target`, which has
/// the same triangles. Without guides both are the face as it was.
class FaceSmoother {
 public:
  FaceSmoother(MeshWithBoundaries& face, const MeshWithBoundaries& reference, const QORIPolyMesh& target)
      : _face(face),
        _mesh(*face.mesh),
        _reference(reference),
        _target(target),
        _texture(_mesh.GetVertexTextureCoordLayer()),
        _isFixed(_mesh.GetMaxVertexIndex() + 1) {
    // An edge or a vertex of the body may also lie inside the face.
    for (const Polyline& polyline : face.polylines)
      for (std::size_t k = 0; k < polyline.size(); ++k) {
        _isFixed[polyline[k]] = true;
        // Stored with the smaller number first, so that a bar is found from either of its
        // triangles.
        if (k > 0) _edgeBars.Insert(std::minmax(polyline[k - 1], polyline[k]));
      }
    for (const int vertex : face.points) _isFixed[vertex] = true;
  }

  void Run(int nbIterations) {
    for (std::size_t k = 0; k < _face.polylines.size(); ++k)
      FitPolyLineToPolyLine(_face.polylines[k], _reference.polylines[k]);

    const Surface reference(*_reference.mesh);
    // This first step carries the vertices from the reference to the target. It passes no texture,
    // as the positions are not final yet.
    for (const int vertex : QORIPolySurfaceVertexIterator(_mesh))
      if (IsFree(vertex)) Project(vertex, PositionOf(_mesh, vertex), reference, nullptr);

    std::optional<Surface> other;
    // Without guides both are the same mesh, and one search structure serves for both.
    const Surface& target = &_target == _reference.mesh.get() ? reference : other.emplace(_target);
    const auto texture = _target.GetVertexTextureCoordLayer();
    // The last pass does not relax but only projects, to set the texture for the final places.
    // With 3 iterations the vertices are thus relaxed twice, with 1 not at all.
    for (int left = nbIterations; left > 0; --left) {
      Flip();
      for (const int vertex : QORIPolySurfaceVertexIterator(_mesh)) {
        if (!IsFree(vertex)) continue;
        const QORMathPoint before = PositionOf(_mesh, vertex);
        Project(vertex, left > 1 ? Relax(vertex) : before, target, texture.get());
        // The projection can carry a vertex out of the ring of its neighbours, which would turn
        // triangles over. It then goes back to where it was.
        if (left > 1 && _fan.Leaves(before, _mesh)) Project(vertex, before, target, texture.get());
      }
    }
    Flip();
  }

 private:
  /// Also reads its fan.
  bool IsFree(int vertex) { return !_isFixed[vertex] && _fan.ReadClosed(_mesh, vertex); }

  void Flip() {
    // Bars of edges are held back from flipping, or the polylines would no longer run along sides
    // of triangles.
    FlipUntilStable(_mesh, FlipGain::Any,
                    [&](int a, int b) { return _edgeBars.Contains(std::minmax(a, b)); });
  }

  /// Moves the inner vertices of a polyline to the same shares of the length of the reference.
  void FitPolyLineToPolyLine(const Polyline& polyline, const Polyline& reference) {
    const std::vector<double> shares = GetShares(_mesh, polyline);
    const std::vector<double> marks = GetShares(*_reference.mesh, reference);
    const auto texture = _reference.mesh->GetVertexTextureCoordLayer();
    std::size_t end = 1;
    // The ends stay where they are. Polylines without length have no shares, on either side, and
    // are left alone.
    for (std::size_t k = 1; k + 1 < shares.size() && !marks.empty(); ++k) {
      while (end + 1 < marks.size() && marks[end] <= shares[k]) ++end;
      // With marks 0, 0.4, 1 and a share of 0.55, end is 2 and t is 0.25: the point lies a quarter
      // of the way from the second to the third reference vertex. Two marks that coincide can make
      // t infinite or undefined, and then the vertex is not moved.
      const double t = (shares[k] - marks[end - 1]) / (marks[end] - marks[end - 1]);
      if (std::isfinite(t))
        Place(polyline[k], {reference[end - 1], reference[end], reference[end]}, {1 - t, t, 0},
              texture.get());
    }
  }

  /// Returns the middle of the neighbours, unless that would tilt a triangle too far.
  QORMathPoint Relax(int vertex) const {
    const QORMathPoint position = PositionOf(_mesh, vertex);
    QORMathVector way;
    for (const int neighbour : _fan.ring) way += PositionOf(_mesh, neighbour) - position;
    const QORMathPoint middle = position + way / _fan.GetNbNeighbours();
    // Starting from the last neighbour closes the ring, so the triangle between the last and the
    // first is tested too.
    QORMathPoint before = PositionOf(_mesh, _fan.ring.back());
    for (const int neighbour : _fan.ring) {
      const QORMathPoint now = PositionOf(_mesh, neighbour);
      if (TurnsFrom(NormalOf({position, before, now}), NormalOf({middle, before, now}), std::cos(QORPIBY4)))
        return position;
      before = now;
    }
    return middle;
  }

  void Project(int vertex, const QORMathPoint& point, const Surface& surface,
               const QORIPolySurfaceVertexTextureCoordLayer* texture) {
    if (const std::optional<Surface::Foot> foot = surface.FindFoot(point))
      Place(vertex, foot->vertices, foot->weights, texture);
  }

  /// Puts a vertex between these vertices of the target.
  void Place(int vertex, const Triple& between, const Weights& weights,
             const QORIPolySurfaceVertexTextureCoordLayer* texture) {
    _mesh.SetVertexPosition(vertex, Combine(CornersOf(_target, between), weights));
    if (!texture || !_texture) return;
    QORMathPoint2D sum;
    for (int k = 0; k < 3; ++k) {
      QORMathPoint2D value;
      // The vertex keeps its old texture coordinates if one of the three has none, though its
      // position has already changed.
      if (FAILED(texture->Get(between[k], value))) return;
      // Points are turned into vectors from the origin, which can be weighted and added.
      sum = sum + (value - QORMathPoint2D()) * weights[k];
    }
    _texture->Set(vertex, sum);
  }

  MeshWithBoundaries& _face;
  QORPolyMeshImpl& _mesh;
  const MeshWithBoundaries& _reference;
  const QORIPolyMesh& _target;
  zul::SharedPtr<QORIPolySurfaceVertexTextureCoordLayer> _texture;  ///< may be null
  std::vector<bool> _isFixed;
  Poly::Set<std::pair<int, int>> _edgeBars;
  Fan _fan;
};

/// Reads both guides; false when they do not match the body or each other.
bool ReadGuides(const LooseFaces& body, std::size_t nbFaces, const QORPolyBody& firstGuide,
                const QORPolyBody* secondGuide, LooseFaces::Faces& references, LooseFaces::Faces& targets) {
  LooseFaces first, second;
  // A first guide without a second is refused.
  if (!secondGuide || !first.Read(firstGuide, references) || !second.Read(*secondGuide, targets))
    return false;
  // Equal edge lists ensure that polyline k of a face and of its reference belong to the same
  // edge.
  if (references.size() != nbFaces || targets.size() != nbFaces || first.GetEdges() != body.GetEdges())
    return false;
  for (std::size_t face = 0; face < nbFaces; ++face)
    for (const int vertex : QORIPolySurfaceVertexIterator(*references[face].mesh))
      if (!targets[face].mesh->IsVertex(vertex)) return false;
  return true;
}

}  // namespace

HRESULT QORPolyBodySmoothingOper::Run() {
  ForgetResult();
  LooseFaces loose;
  LooseFaces::Faces faces, references, targets;
  if (!_body || !loose.Read(*_body, faces)) return S_FALSE;
  if (_firstGuide && !ReadGuides(loose, faces.size(), *_firstGuide, _secondGuide, references, targets))
    return S_FALSE;

  for (std::size_t face = 0; face < faces.size(); ++face) {
    // Without a guide the copy must be taken before smoothing, as it is what the moved vertices
    // are put back on.
    const MeshWithBoundaries reference = _firstGuide ? references[face] : faces[face].Copy();
    FaceSmoother(faces[face], reference, _firstGuide ? *targets[face].mesh : *reference.mesh)
        .Run(_nbIterations);
    RenewNormals(*faces[face].mesh);
  }
  // Each face has placed its own vertices of an edge, and they must agree before the faces are
  // joined.
  loose.AveragePolylines(faces);
  _result = loose.Build(faces, &_origins);
  return _result ? S_OK : S_FALSE;
}
