#pragma once

#include <vector>

#include "PolyRemeshingGeometry.h"
#include "QORPolyBody.h"

class QORPolySurfaceVertexLine;

/// What the simplified parametrisation knows of each point of a body, however many faces have it. The
/// simplified body and the projection body start as copies with the same numbers; the first loses vertices,
/// and the points of the second follow here.
class QORMAPSPolyVertices {
 public:
  /// A point as a vertex of one face's mesh. Faces count from 0.
  struct Place {
    int face, vertex;
    QORPolySurfaceVertexLine* line = nullptr;  ///< of the edge on which it lies there
  };
  /// Why a point was last locked.
  enum Reason {
    NoReason,
    BesideSelected,
    ChordExists,
    TooFewTriangles,
    Feature,
    NoTriangulation,
    FinalCheck
  };

  struct PolyVertex {
    bool IsLocked() const { return lock > 0 || isFixed; }

    std::vector<Place> places;  ///< one inside a face, one for each use of an edge
    int curveVertex = 0;        ///< on an edge
    QORMathPoint position;      ///< in the projection body
    double priority = 0;        ///< the quality of its worst triangle; the lowest goes first
    int lock = 0;               ///< passes that it still has to wait
    Reason reason = NoReason;
    bool isFixed = false, isRemoved = false;
    Poly::Remeshing::Weights weights{};  ///< once it is removed: in the triangle that lists it
  };

  /// The vertices of the body are fixed, and so are the ends of edges. Returns E_FAIL when a face has no
  /// triangle mesh or an edge does not lie on its vertices.
  HRESULT Build(QORPolyBody& simplified, const QORPolyBody& projection);

  int Size() const { return static_cast<int>(_points.size()); }
  PolyVertex& operator[](int point) { return _points[point]; }
  const PolyVertex& operator[](int point) const { return _points[point]; }
  int PointOf(int face, int vertex) const { return _faces[face].points[vertex]; }

  QORIPolyMesh& GetSimplifiedMesh(int face) const { return *_faces[face].simplified; }
  /// Its positions are those of the input until `WritePositions`.
  const QORIPolyMesh& GetProjectionMesh(int face) const { return *_faces[face].projection; }
  /// The removed points that lie in a triangle of the simplified body.
  std::vector<int>& GetParametrised(int face, int triangle);

  void UpdatePriority(int point);
  /// The points that share a bar of the simplified body with this one; some may come twice.
  std::vector<int> GetNeighbours(int point) const;
  /// Moves the vertices of the projection body.
  HRESULT WritePositions() const;

 private:
  struct Face {
    QORIPolyMesh *simplified, *projection;
    std::vector<int> points;                     ///< by vertex; -1 for none
    std::vector<std::vector<int>> parametrised;  ///< by triangle
  };

  void Enter(int& point, const Place& place);
  void AddVertices(const QORPolyBody& body);
  HRESULT AddEdge(const QORPolyEdge& edge);
  void FixSlits(const QORPolyFace& face);
  void FixMiddle(const QORPolyEdge& edge);

  std::vector<PolyVertex> _points;
  std::vector<Face> _faces;
};
