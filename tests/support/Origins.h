#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <vector>

#include "Bodies.h"
#include "Measures.h"
#include "QORPolyBodyNaryObserver.h"
#include "QORPolyMeshImpl.h"
#include "QORProgressCallback.h"

/// Operands, measures and listeners for the tests of operators on several bodies.
namespace test {

inline Soup ToSoup(const QORPolyFace& face) { return ToSoup(*face.GetMesh()); }

/// The boundary of a volume, turned outwards and welded.
inline Soup ToSoup(const QORPolyVolume& volume) {
  std::vector<Soup> faces;
  for (const QORPolyVolume::FaceUse& use : volume.GetFaceUses())
    if (use.qualifier != Poly::BothSidesOrbit)
      faces.push_back(use.orientation > 0 ? ToSoup(*use.face) : Reversed(ToSoup(*use.face)));
  return Welded(Together(faces));
}

/// The sizes of the volumes of a body in ascending order; -1 for one that is not closed.
inline std::vector<double> Volumes(const QORPolyBody& body) {
  std::vector<double> sizes;
  for (const QORPolyVolume* volume : body.GetVolumes()) {
    const Soup boundary = ToSoup(*volume);
    sizes.push_back(IsClosed(boundary) ? Volume(boundary) : -1);
  }
  std::sort(sizes.begin(), sizes.end());
  return sizes;
}

/// An open square of two triangles at height `z` over [-size, size]^2, its normal up.
inline Soup Square(double size, double z = 0) {
  return {{{-size, -size, z}, {size, -size, z}, {size, size, z}, {-size, size, z}}, {{0, 1, 2}, {0, 2, 3}}};
}
inline zul::SharedPtr<QORPolyBody> MakeSheet(const Soup& soup) {
  return MakeBody(soup, std::vector<int>(soup.triangles.size()));
}
inline zul::SharedPtr<QORPolyBody> MakeBox(const Soup& box) { return MakeBody(box, SidesOfBox(box), true); }

/// Records where the cells of a result, their points and their triangles come from.
class OriginRecorder final : public QORPolyBodyNaryObserver {
 public:
  /// With `withGeometry` it also hears of points and triangles, and checks them.
  explicit OriginRecorder(bool withGeometry = false) : _withGeometry(withGeometry) {}

  bool RequestGeometryEvents() const override { return _withGeometry; }
  void Begins(Operands) override { ++_nbOpen; }
  void Ends(HRESULT) override { --_nbOpen; }
  void Result(QORPolyBody* body, const QORMathTransformation*) override {
    if (body != _result) _result = _nbOpen == 1 ? body : nullptr;
  }
  void BeginVertex(Points points) override { Record(0, points); }
  void AppendCurveVertex(int vertex, Points points) override { Record(vertex, points); }
  void AddSurfaceVertex(int vertex, Points points) override { Record(vertex, points); }
  void AddTriangle(int triangle, QORPolyFace* origin, int originTriangle) override {
    _told.triangles.push_back({triangle, origin, originTriangle});
  }
  void EndVertex(QORPolyVertex* cell, Origins origins) override { Record(cell, origins); }
  void EndEdge(QORPolyEdge* cell, Origins origins) override { Record(cell, origins); }
  void EndFace(QORPolyFace* cell, Origins origins) override { Record(cell, origins); }

  int GetNbTriangles() const { return _nbTriangles; }  ///< with an origin
  int GetNbPoints() const { return _nbPoints; }        ///< on operands

  /// Every vertex, edge and face has an origin, and each face lies on all its origins. The operands must
  /// have had no placements.
  testing::AssertionResult AreTrueOf(const QORPolyBody& body, double tolerance = 1e-9) const {
    if (_result != &body || _nbOpen != 0)
      return testing::AssertionFailure() << "the result was not announced";
    const auto isKnown = [&](const QORPolyCell* cell) { return _origins.contains(cell); };
    if (!std::ranges::all_of(body.GetVertices(), isKnown) || !std::ranges::all_of(body.GetEdges(), isKnown) ||
        !std::ranges::all_of(body.GetFaces(), isKnown))
      return testing::AssertionFailure() << "a cell has no origin";
    for (const QORPolyFace* face : body.GetFaces())
      for (QORPolyCell* origin : _origins.at(face))
        if (!origin->CastToFace() || Distance(ToSoup(*face), ToSoup(*origin->CastToFace())) > tolerance)
          return testing::AssertionFailure() << "face " << face->GetTag() << " is away from an origin";
    return IsGeometryTrue(tolerance);
  }

 private:
  /// Each point lies where it is said to lie, and the middle of each triangle lies on its origin.
  testing::AssertionResult IsGeometryTrue(double tolerance) const {
    for (const auto& [cell, geometry] : _geometry) {
      for (const auto& [vertex, place] : geometry.points)
        if (GetPosition({cell, QORPolyMeshPointDef(vertex)}).DistanceTo(GetPosition(place)) > tolerance)
          return testing::AssertionFailure() << "vertex " << vertex << " of " << cell->GetDimension()
                                             << "-cell " << cell->GetTag() << " is away from its origin";
      for (const auto& [triangle, face, originTriangle] : geometry.triangles)
        if (Distance(TriangleOf(*cell->CastToFace()->GetMesh(), triangle, 1e-3),
                     TriangleOf(*face->GetMesh(), originTriangle)) > tolerance)
          return testing::AssertionFailure()
                 << "triangle " << triangle << " of face " << cell->GetTag() << " is away from its origin";
    }
    return testing::AssertionSuccess();
  }

  struct Geometry {
    struct Triangle {
      int triangle;
      QORPolyFace* origin;
      int originTriangle;
    };
    std::vector<std::pair<int, QORPolyCellPoint>> points;
    std::vector<Triangle> triangles;
  };

  /// One triangle, scaled about its middle.
  static Soup TriangleOf(const QORIPolyMesh& mesh, int triangle, double scale = 1) {
    Soup soup{std::vector<QORMathPoint>(3), {{0, 1, 2}}};
    QORMathPoint &a = soup.points[0], &b = soup.points[1], &c = soup.points[2];
    mesh.GetTrianglePoints(triangle, a, b, c);
    const QORMathPoint middle = a + ((b - a) + (c - a)) * (1.0 / 3);
    for (QORMathPoint& corner : soup.points) corner = middle + (corner - middle) * scale;
    return soup;
  }

  void Record(int vertex, Points points) {
    for (const QORPolyCellPoint& place : points)
      if (place.cell) _told.points.emplace_back(vertex, place);
  }
  void Record(QORPolyCell* cell, Origins origins) {
    for (const QORPolyBodyOperandCell& origin : origins) _origins[cell].push_back(origin.cell);
    _nbTriangles += static_cast<int>(_told.triangles.size());
    _nbPoints += static_cast<int>(_told.points.size());
    _geometry[cell] = std::exchange(_told, {});
  }

  const bool _withGeometry;
  Geometry _told;  ///< of the cell that ends next
  std::map<QORPolyCell*, Geometry> _geometry;
  int _nbTriangles = 0, _nbPoints = 0;
  std::map<const QORPolyCell*, std::vector<QORPolyCell*>> _origins;
  const QORPolyBody* _result = nullptr;
  int _nbOpen = 0;
};

class RefusingProgress final : public QORProgressCallback {
  bool SetProgress(double, double) override { return false; }
};

}  // namespace test
