// Lays each cluster into its plane, unites its triangles there, simplifies the outline and triangulates it
// anew.

#include <algorithm>
#include <cmath>
#include <map>

#include "DecimateOutline.h"
#include "GriddedMesh.h"
#include "QORPolyBodyPlaneSimplifier.h"
#include "QORPolyBooleanOper2D.h"
#include "QORPolyExactArithmetic.h"
#include "QORPolyFaceIter2D.h"
#include "QORPolyPolygon2D.h"
#include "QORPolyPolygonObserver2D.h"
#include "QORPolyPolygonTools2D.h"
#include "QORPolyTriangulateOper2D.h"

using Poly::Decimate::GriddedMesh;

namespace {

/// The planar polygon of one cluster. It observes itself, to give texture coordinates to the vertices that
/// are made where bars cross.
class Outline final : private QORPolyPolygonObserver2D {
 public:
  // The plane is kept by reference and has to outlive the outline. Without textures there is
  // nothing to interpolate, so the polygon is not observed.
  Outline(const QORMathPlane& plane, bool withTextures) : _plane(plane), _withTextures(withTextures) {
    _boolean.Set(_polygon);
    if (withTextures) _polygon.RegisterObserver(this);
  }

  /// It enters counter-clockwise, whichever way it faces.
  void AddTriangle(const GriddedMesh& mesh, unsigned triangle) {
    const GriddedMesh::Corners corners = mesh.GetCorners(triangle);
    QORMathPoint2D flat[3];
    for (int i = 0; i < 3; ++i) {
      _plane.Project(corners[i], flat[i].x, flat[i].y);
      // The exact coordinates are the key. A corner shared by triangles projects to the same
      // numbers each time, and the last triangle entered decides its texture.
      if (_withTextures) _textures[{flat[i].x, flat[i].y}] = (*mesh.GetTriangles()[triangle].textures)[i];
    }
    const int sense = _arithmetic.Orientation2D(flat[0], flat[1], flat[2]);
    // A triangle that stands upright on the plane has no area there and adds nothing to the
    // outline.
    if (sense == 0) return;
    QORPolyVertex2D* vertices[3];
    QORPolyBar2D* bar;
    for (int i = 0; i < 3; ++i) Note(_boolean.AddVertex(0, flat[i], vertices[i]));
    // The bars follow the corner order, and the sense makes up for it: a clockwise triangle enters
    // its bars with the opposite sign, so that it adds to the union instead of cancelling others.
    for (int i = 0; i < 3; ++i) Note(_boolean.AddBar(0, vertices[i], vertices[(i + 1) % 3], bar, sense));
  }

  void Unite() { Run(QORPolyBooleanOper2D::Union); }

  // Needs a preceding `Unite`, since only then are the holes faces of the polygon. All but the
  // outer one are declared filled, and the second union dissolves the bars between them and their
  // surroundings.
  void FillHoles() {
    for (QORPolyFaceIter2D face(_polygon); !face.End(); ++face)
      if (*face != _polygon.GetOuterHoleFace()) _polygon.SetHoleFace(*face, false);
    _boolean.Set(_polygon);
    Unite();
  }

  bool IsEmpty() const { return _polygon.GetNbBars() == 0; }

  // Decimation tests distances only, so the shortened outline may cross itself. The overlay splits
  // bars at such crossings before the triangulation, and this is also where the observer supplies
  // textures for new vertices.
  void Simplify(double tolerance) {
    Note(DecimateOutline(_polygon, tolerance));
    Run(QORPolyBooleanOper2D::Overlay);
    QORPolyTriangulateOper2D triangulator(_arithmetic);
    triangulator.IgnoreFreeVertices(true);
    Note(triangulator.Run(_polygon));
  }

  zul::SharedPtr<QORPolyMeshImpl> Lift() const {
    const auto mesh =
        zul::SharedPtr<QORPolyMeshImpl>::Attach(QORPolyMeshImpl::New(Poly::DoublePrecision, true));
    if (_withTextures) mesh->AddVertexTextureCoordLayer();
    // Indexed by the polygon's vertex index; 0 means that the vertex is not in the mesh yet.
    std::vector<int> numbers(_polygon.GetMaxVertexIndex() + 1);
    const auto place = [&](const QORPolyVertex2D* vertex) {
      return _plane.EvalPoint(vertex->position.x, vertex->position.y);
    };
    const auto numberOf = [&](const QORPolyVertex2D* vertex) {
      int& number = numbers[vertex->index];
      if (number) return number;
      mesh->AddVertex(place(vertex), number);
      mesh->GetVertexNormalLayer()->Set(number, _plane.GetNormal());
      if (const QORMathPoint2D* const uv = FindTexture(vertex))
        mesh->GetVertexTextureCoordLayer()->Set(number, *uv);
      return number;
    };
    for (QORPolyFaceIter2D face(_polygon, true); !face.End(); ++face) {
      std::array<QORPolyVertex2D*, 3> v;
      // Tested on the lifted points, as rounding can flatten a thin triangle in space. Since
      // numbers are given only afterwards, a skipped triangle leaves no unused vertices in the
      // mesh.
      if (!QORPolyPolygonTools2D::GetTriangularFace(*face, v) ||
          _arithmetic.AreColinear(place(v[0]), place(v[1]), place(v[2])))
        continue;
      const int corners[] = {numberOf(v[0]), numberOf(v[1]), numberOf(v[2])};
      int triangle;
      mesh->AddTriangle(corners[0], corners[1], corners[2], triangle);
    }
    return mesh;
  }

  HRESULT GetResult() const { return _result; }

 private:
  // Success codes such as S_FALSE are turned into S_OK. The steps go on after a failure, and the
  // caller asks for the result once at the end.
  void Note(HRESULT code) { _result = FirstFailure(_result, FAILED(code) ? code : S_OK); }

  // The operator gets the polygon again after a run, so that the next operation starts from the
  // united or overlaid state.
  void Run(int operation) {
    Note(_boolean.Run(operation));
    _boolean.Set(_polygon);
  }

  const QORMathPoint2D* FindTexture(const QORPolyVertex2D* vertex) const {
    const auto found = _textures.find({vertex->position.x, vertex->position.y});
    return found == _textures.end() ? nullptr : &found->second;
  }

  HRESULT ReactToSplitBar(QORPolyBar2D* bar, QORPolyVertex2D* vertex, QORPolyBar2D* newBar) override {
    // Of either piece, the end that is not the new vertex; together these are the ends of the bar
    // before the split.
    const auto farEnd = [&](const QORPolyBar2D* piece) {
      return Poly::StartVertex(piece) == vertex ? Poly::EndVertex(piece) : Poly::StartVertex(piece);
    };
    const QORMathPoint2D *const first = FindTexture(farEnd(bar)), *const second = FindTexture(farEnd(newBar));
    if (!first || !second) return S_FALSE;
    const QORMathPoint2D &a = farEnd(bar)->position, &b = farEnd(newBar)->position, &p = vertex->position;
    // The share of the way from a to b: with a at (0,0), b at (4,0) and p at (1,0) it is 0.25, so
    // u values of 0 and 1 give 0.25. The result is stored, so a piece that is split again finds
    // both its ends.
    const double t = std::hypot(p.x - a.x, p.y - a.y) / std::hypot(b.x - a.x, b.y - a.y);
    _textures[{p.x, p.y}] = {(1 - t) * first->x + t * second->x, (1 - t) * first->y + t * second->y};
    return S_OK;
  }

  const QORMathPlane& _plane;
  const bool _withTextures;
  const QORPolyExactArithmetic _arithmetic{QORPolyExactArithmetic::Floating};
  QORPolyPolygon2D _polygon;
  // Built from `_arithmetic`, which therefore has to be declared before it.
  QORPolyBooleanOper2D _boolean{_arithmetic};
  std::map<std::pair<double, double>, QORMathPoint2D> _textures;  ///< by position in the plane
  HRESULT _result = S_OK;
};

}  // namespace

HRESULT QORPolyBodyPlaneSimplifier::ProjectAndSimplify(const GriddedMesh& mesh, Clusters& clusters) const {
  for (auto& [identifier, cluster] : clusters) {
    const auto hasTextures = [&](unsigned triangle) {
      return mesh.GetTriangles()[triangle].textures.has_value();
    };
    // One triangle without textures switches them off for the whole cluster, because `AddTriangle`
    // reads them unconditionally when they are on.
    Outline outline(cluster.plane,
                    std::all_of(cluster.triangles.begin(), cluster.triangles.end(), hasTextures));
    for (const unsigned triangle : cluster.triangles) outline.AddTriangle(mesh, triangle);
    outline.Unite();
    if (_fillHoles) outline.FillHoles();
    if (!outline.IsEmpty()) {
      outline.Simplify(_outlineTolerance);
      cluster.surface = outline.Lift();
    }
    if (FAILED(outline.GetResult())) return outline.GetResult();
  }
  // Drops clusters whose triangles all vanished while lifting, so that they do not become empty
  // faces.
  std::erase_if(clusters, [](const auto& entry) {
    return entry.second.surface && entry.second.surface->GetNbTriangles() == 0;
  });
  return S_OK;
}
